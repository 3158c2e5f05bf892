/*
 * Shows the images and videos of a chat and lets a video be saved. Both kinds pass through
 * OnRequest, which renders its children at once for inline or local sources and otherwise waits
 * for a click on a button that names the host. An image then loads in a box that takes on its real
 * proportions once they are known. The placeholder and the progress display fill in while media
 * are still being generated.
 */
import { Download, Eye } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { openExternalUrl } from '../../core/links/openLink';
import { saveAttachment } from '../../core/saveExportFile';
import { Button, cx, Progress } from '../../kit';
import { logger } from '../../shared/logger';
import styles from './MessageContent.module.css';

export function ImagePlaceholder({ aspectRatio = '1024/678' }: { aspectRatio?: string }) {
  return (
    <span className={styles.placeholder} style={{ aspectRatio }} role="status">
      Generating image…
    </span>
  );
}

/** Holds an image's place while it loads. A span, because Markdown puts its images into paragraphs. */
function ConsistentImageContainer({ aspectRatio, children }: { aspectRatio: string; children: ReactNode }) {
  return (
    <span className={styles.imageBox} style={{ aspectRatio }}>
      {children}
    </span>
  );
}

/**
 * Gives the host, with its port unless that is the default one, for a parsable http or https
 * address. Relative paths, other schemes and malformed addresses give null, and OnRequest then
 * shows a note in place of a button.
 */
function webHostOf(source: string): string | null {
  const url = /^https?:\/\//i.test(source) && URL.canParse(source) ? new URL(source) : null;
  return url?.host ?? null;
}

/**
 * Loads something from the web only when the user asks for it. A manipulated answer could otherwise send the
 * conversation to any server, inside the address of an image.
 */
function OnRequest({ what, source, children }: { what: 'image' | 'video'; source: string; children: ReactNode }) {
  // Holds the approved address rather than a flag, so that consent for one source does not carry
  // over when the same component receives another.
  const [allowed, setAllowed] = useState<string | null>(null);
  const host = webHostOf(source);
  // Each prefix counts for its own kind only. An image with a `blob:` address is not let through
  // here, and having no web host, it ends in the note below.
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
        // Keeps the click from the surrounding link's handler, which would call `openLink`;
        // `preventDefault` alone stops only the browser's own navigation.
        event.stopPropagation();
        setAllowed(source);
      }}
    >
      <Eye aria-hidden />
      Show {what} from {host}
    </Button>
  );
}

function BoxedImage({ source, alt }: { source: string; alt: string }) {
  const [naturalRatio, setNaturalRatio] = useState<string | null>(null);
  const [hasFailed, setFailed] = useState(false);
  // Called by the ref and by `onLoad`. The ref is a new function at each render, so React calls it
  // again each time; setting an equal string such as `800/600` changes nothing, which keeps this
  // from looping. A width of 0 is ignored and the placeholder stays.
  const measure = (image: HTMLImageElement | null) => {
    if (image?.complete && image.naturalWidth) setNaturalRatio(`${image.naturalWidth}/${image.naturalHeight}`);
  };
  if (hasFailed) return <em>This image could not be loaded.</em>;
  return (
    <ConsistentImageContainer aspectRatio={naturalRatio ?? '16/9'}>
      {!naturalRatio && <ImagePlaceholder />}
      <img
        // An image that the browser already holds is complete at once, and must not flash its placeholder.
        ref={measure}
        className={cx('generated-image', naturalRatio && styles.loaded)}
        src={source}
        alt={alt}
        referrerPolicy="no-referrer"
        onLoad={({ currentTarget }) => measure(currentTarget)}
        onError={() => setFailed(true)}
      />
    </ConsistentImageContainer>
  );
}

/**
 * The `key` remounts the box for a new source, which clears the measured ratio and an earlier
 * failure.
 */
export function AdaptiveImage({ source, alt }: { source: string; alt: string }) {
  return (
    <OnRequest what="image" source={source}>
      <BoxedImage key={source} source={source} alt={alt} />
    </OnRequest>
  );
}

/**
 * Any failure, be it the network, the status or the saving, is logged and leads to the address
 * being opened outside the app instead, so the returned promise rejects only if that fails too.
 */
async function downloadVideo(source: string): Promise<void> {
  try {
    const reply = await fetch(source, { referrerPolicy: 'no-referrer' });
    // `fetch` also resolves for error statuses, and without this check an error page would be
    // saved as the video.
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
  // Takes the first percentage, whole or decimal: `Step 2: 42.5% of 100%` gives 42.5. It stays a
  // string here, so that `0` still counts as found and is shown. Without a match the bar gets null
  // and the line below it is left out.
  const percent = /(\d+(?:\.\d+)?)%/.exec(text)?.[1];
  return (
    <div className={styles.placeholder} role="status">
      <span aria-hidden>🎬</span>
      {text || 'Generating video... This may take a few minutes.'}
      <Progress value={percent ? Number(percent) : null} aria-label="Video progress" />
      {percent && `${percent}% complete`}
    </div>
  );
}
