/*
 * Plays a video block: a header with download, the video, alerts for failures, the control bar and
 * a caption. The access hook supplies the address and its renewal, and the playback hook takes
 * that access and drives the video element through a ref and event handlers. What the two report
 * decides between placeholder and player, which failure text appears and whether playing is
 * possible. Fullscreen and download keep their own state, and fullscreen covers the whole card, so
 * the controls stay with the video.
 */
import { Download, Film, Maximize, Minimize, Play } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { startBrowserDownload } from '../../data/blocks/downloadAttachment';
import { signStoredMedia } from '../../data/blocks/mediaStorage';
import { Button, cx } from '../../kit';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { runText } from '../../shared/textRuns';
import type { BlockSlotProps } from '../page/EditorContext';
import { Caption } from './Caption';
import styles from './media.module.css';
import { PlayerAlert, PlayerControls, type PlayerLabels } from './PlayerControls';
import { formatPlaybackTime } from './playbackTime';
import { useDownload } from './useDownload';
import { type MediaAccess, useMediaAccess } from './useMediaAccess';
import { type PlaybackFailure, usePlayback } from './usePlayback';

/**
 * The zeros make the seek bar swallow the up and down keys, which would otherwise move a range
 * input.
 */
const KEY_SECONDS = { ArrowLeft: -5, ArrowRight: 5, ArrowDown: 0, ArrowUp: 0 };

const LABELS: PlayerLabels = {
  back: 'Skip back 10 seconds',
  forward: 'Skip forward 10 seconds',
  play: 'Play or pause video',
  pause: 'Pause video',
  seek: 'Video timeline',
  volume: 'Video volume',
};

/**
 * The record type demands a text for each kind of playback failure, so a new kind does not compile
 * until it has one here.
 */
const FAILURES: Readonly<Record<PlaybackFailure | 'access', string>> = {
  access: 'Video access could not be refreshed. Check your connection and try again.',
  load: 'The video could not load. Check your connection and try again.',
  start: 'Playback could not start. Try again, or download the video to open in another player.',
  decode: 'This video could not be decoded here. Download it to try another player or use another recording.',
  format: 'This video format cannot play here. Download it to open in another player, or record it again as MP4.',
};

/**
 * Serves both the block's metadata and the element's own measures. 1920 by 1080 gives about 1.78;
 * missing sizes give NaN and a height of 0 gives Infinity or NaN, and all of these become null.
 */
function aspectRatioOf({ width, height, videoWidth, videoHeight }: JsonRecord): number | null {
  const ratio = Number(width ?? videoWidth) / Number(height ?? videoHeight);
  return Number.isFinite(ratio) && ratio > 0 ? ratio : null;
}

function describeVideo(duration: number, fileSize: unknown): string {
  // Without a known length the whole line stays empty, the size included.
  if (duration <= 0) return '';
  // 5242880 bytes read as "5.00 MB". A size that is missing, 0 or not a number is left out.
  const size = Number(fileSize) ? ` • Size: ${(Number(fileSize) / 1024 / 1024).toFixed(2)} MB` : '';
  return `Duration: ${formatPlaybackTime(duration)}${size}`;
}

async function downloadVideo({ source, location }: MediaAccess, fileName: string) {
  // A stored file gets a newly signed address for each download, since the one the player holds
  // may have expired by then. Other videos download from their source. A failed signing rejects,
  // and the block shows that as a failed download.
  startBrowserDownload(location ? await signStoredMedia(location) : source, fileName, location !== null);
  return { status: 'download-started', fileName } as const;
}

function useFullscreen() {
  const ref = useRef<HTMLDivElement>(null);
  const [isOn, setOn] = useState(false);
  useEffect(() => {
    // Compares with this card, because another element of the page may be the one in fullscreen.
    // Following the event instead of the click also catches leaving with Escape.
    const follow = () => setOn(ref.current !== null && document.fullscreenElement === ref.current);
    document.addEventListener('fullscreenchange', follow);
    return () => document.removeEventListener('fullscreenchange', follow);
  }, []);
  // Leaves fullscreen if anything is in it, otherwise enters with this card. The optional call
  // covers browsers without the method, and a refusal is logged instead of becoming an unhandled
  // rejection.
  const toggle = () =>
    (document.fullscreenElement ? document.exitFullscreen() : ref.current?.requestFullscreen?.())?.catch(
      (error: unknown) => logger.warn('Fullscreen was refused:', error),
    );
  return { ref, isOn, toggle };
}

function VideoPlaceholder({ access }: { access: MediaAccess }) {
  // A known storage location means that there is a file whose address is lacking; without a
  // location there is nothing to point to.
  const missing = access.location ? 'Private video file - access expired or unavailable' : 'Video file not available';
  return (
    <div className={cx('video-block-placeholder', styles.empty, access.isRefreshing && styles.videoPlace)}>
      <p>
        <Film aria-hidden /> {access.isRefreshing ? 'Refreshing video access...' : missing}
      </p>
      {access.hasFailed && (
        <PlayerAlert message="Video access could not be loaded. Check your connection and try again.">
          <Button variant="outline" size="sm" onClick={access.renew}>
            Refresh Access
          </Button>
        </PlayerAlert>
      )}
    </div>
  );
}

export function VideoBlock(props: BlockSlotProps) {
  const { data } = props;
  const metadata = asRecord(data.metadata);
  const access = useMediaAccess(data);
  const { ref, events, ...playback } = usePlayback<HTMLVideoElement>(access, metadata.duration);
  // Starts from the recorded size, so the stage has its shape before the file reports its own
  // measures.
  const [ratio, setRatio] = useState(() => aspectRatioOf(metadata));
  const fullscreen = useFullscreen();
  // A stored path such as "me/talk.webm" gives "talk.webm".
  const storedName = access.location?.filePath.split('/').at(-1);
  // The || lets empty names fall through to the next candidate, down to the fixed name.
  const fileName = data.fileName || nonEmptyText(asRecord(data.properties).sourceName) || storedName || 'video.webm';
  const [saving, download] = useDownload(() => downloadVideo(access, fileName));
  // This return has to stay below the hooks, which React needs in the same order on every render.
  if (!access.source) return <VideoPlaceholder access={access} />;

  // A failed access goes before a playback failure, which may be no more than its consequence.
  const failure = access.hasFailed ? 'access' : playback.failure;
  // 1080 by 1920 gives about 0.56 and counts as portrait; a square video, with exactly 1, counts
  // as landscape.
  const shape = ratio === null ? 'unmeasured' : ratio < 1 ? 'portrait' : 'landscape';
  // When the video reports its size, the ratio follows it, and measures that give no ratio leave
  // the former one in place. The large play button shows only while the video is paused without a
  // failure. Retry is offered for access, load and start failures, but not for decode and format,
  // where the same file would fail again.
  return (
    <div className={cx('video-block talvo-video-block', styles.block)}>
      <div ref={fullscreen.ref} className={cx(styles.card, failure && 'talvo-video-player-error')}>
        <div className={styles.header}>
          <Film aria-hidden />
          <div className={styles.name}>
            {fileName}
            <small>{describeVideo(playback.duration, metadata.fileSize)}</small>
          </div>
          <span role="status" className={styles.note}>
            {access.isRefreshing && 'Refreshing video access…'}
          </span>
          <Button
            variant="ghost"
            size="icon"
            aria-label="Download video"
            title="Download video file"
            onClick={download}
          >
            <Download aria-hidden />
          </Button>
        </div>
        <div className={cx(styles.stage, `talvo-video-stage-${shape}`)} style={{ aspectRatio: ratio ?? undefined }}>
          <video
            ref={ref}
            src={access.source}
            preload="metadata"
            playsInline
            {...events}
            onResize={({ currentTarget: { videoWidth, videoHeight } }) =>
              setRatio(aspectRatioOf({ videoWidth, videoHeight }) ?? ratio)
            }
            onClick={playback.toggle}
          >
            <track kind="captions" label="Video captions" />
          </video>
          {!playback.isPlaying && !failure && (
            <button
              type="button"
              aria-label="Play video"
              onClick={({ currentTarget }) => {
                // This button goes when the video starts; the one in the bar stays.
                currentTarget
                  .closest('.video-block')
                  ?.querySelector<HTMLElement>('[data-play-button]')
                  ?.focus({ preventScroll: true });
                // Comes after the focus has moved, while this button is still on the page;
                // otherwise the keyboard focus would be lost with it.
                playback.toggle();
              }}
            >
              <Play aria-hidden />
            </button>
          )}
        </div>
        {saving.status === 'failed' && (
          <PlayerAlert message="The download could not start. Check your connection and try again." />
        )}
        {failure && (
          <PlayerAlert message={FAILURES[failure]}>
            {failure !== 'decode' && failure !== 'format' && (
              <Button variant="outline" size="sm" disabled={access.isRefreshing} onClick={playback.retry}>
                Retry video
              </Button>
            )}
          </PlayerAlert>
        )}
        <PlayerControls
          playback={playback}
          labels={LABELS}
          keySeconds={KEY_SECONDS}
          canPlay={!failure && !access.isRefreshing}
        >
          <Button
            variant="ghost"
            size="icon"
            aria-label={fullscreen.isOn ? 'Exit fullscreen' : 'Enter fullscreen'}
            title="Toggle fullscreen"
            onClick={fullscreen.toggle}
          >
            {fullscreen.isOn ? <Minimize aria-hidden /> : <Maximize aria-hidden />}
          </Button>
        </PlayerControls>
      </div>
      <Caption {...props} text={runText(data.children?.[0])} />
    </div>
  );
}
