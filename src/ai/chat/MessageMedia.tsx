import { Download, Eye } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { openExternalUrl } from '../../core/links/openLink';
import { saveAttachment } from '../../core/saveExportFile';
import { Button, cx, Progress } from '../../kit';
import { logger } from '../../shared/logger';
import styles from './MessageContent.module.css';

export function ImagePlaceholder() {
  return (
    <span className={styles.placeholder} role="status">
      Generating image…
    </span>
  );
}

function webHostOf(source: string): string | null {
  const url = /^https?:\/\//i.test(source) && URL.canParse(source) ? new URL(source) : null;
  return url?.host ?? null;
}

/**
 * Loads something from the web only when the user asks for it. A manipulated answer could otherwise send the
 * conversation to any server, inside the address of an image.
 */
function OnRequest({ what, source, children }: { what: 'image' | 'video'; source: string; children: ReactNode }) {
  const [allowed, setAllowed] = useState<string | null>(null);
  const host = webHostOf(source);
  if (allowed === source || source.startsWith(what === 'image' ? 'data:image/' : 'blob:')) return children;
  if (!host) return <em>This {what} cannot be shown.</em>;
  return (
    <Button
      variant="outline"
      size="sm"
      className={styles.request}
      title={source}
      onClick={(event) => {
        // An image can stand inside a link.
        event.preventDefault();
        event.stopPropagation();
        setAllowed(source);
      }}
    >
      <Eye aria-hidden />
      Show {what} from {host}
    </Button>
  );
}

export function AdaptiveImage({ source, alt }: { source: string; alt: string }) {
  return (
    <OnRequest what="image" source={source}>
      <img className={cx('generated-image', styles.media)} src={source} alt={alt} referrerPolicy="no-referrer" />
    </OnRequest>
  );
}

async function downloadVideo(source: string): Promise<void> {
  try {
    const reply = await fetch(source, { referrerPolicy: 'no-referrer' });
    if (!reply.ok) throw new Error(`The video answered with status ${reply.status}.`);
    await saveAttachment(await reply.blob(), `sora-video-${Date.now()}.mp4`);
  } catch (error) {
    logger.error('[MainChat] Download error:', error);
    await openExternalUrl(source);
  }
}

export function MessageVideo({ source }: { source: string }) {
  return (
    <OnRequest what="video" source={source}>
      <video className={styles.media} controls controlsList="nodownload" playsInline preload="metadata">
        <source src={source} type="video/mp4" />
        <track kind="captions" />
        Your browser does not support the video tag.
      </video>
      <p className={styles.download}>
        <Button variant="outline" size="sm" onClick={() => downloadVideo(source)}>
          <Download aria-hidden />
          Download Video
        </Button>
        MP4 • AI Generated
      </p>
    </OnRequest>
  );
}

export function VideoProgress({ text }: { text: string }) {
  const percent = /(\d+(?:\.\d+)?)%/.exec(text)?.[1];
  return (
    <div className={styles.placeholder} role="status">
      <span aria-hidden>🎬</span>
      {text || 'Generating video... This may take a few minutes.'}
      {percent && (
        <>
          <Progress value={Number(percent)} aria-label="Video progress" />
          {percent}% complete
        </>
      )}
    </div>
  );
}
