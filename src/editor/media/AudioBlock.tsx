/*
 * Shows an audio recording with its player, download button and caption. useMediaAccess supplies
 * the address to play from, usePlayback drives the audio element with it, and useDownload runs the
 * separate path that fetches the file and saves it. Without a source a placeholder takes the
 * player's place and offers to renew a failed access. Playback and download keep their own states,
 * so a failed download leaves the player usable.
 */
import { Download, Music } from 'lucide-react';
import { toDownloadName } from '../../core/fileNames';
import { saveAttachment } from '../../core/saveExportFile';
import { signStoredMedia } from '../../data/blocks/mediaStorage';
import { Button, cx } from '../../kit';
import { asRecord } from '../../shared/json';
import { runText } from '../../shared/textRuns';
import type { BlockSlotProps } from '../page/EditorContext';
import { Caption } from './Caption';
import styles from './media.module.css';
import { PlayerAlert, PlayerControls, type PlayerLabels } from './PlayerControls';
import { useDownload } from './useDownload';
import { type MediaAccess, useMediaAccess } from './useMediaAccess';
import { usePlayback } from './usePlayback';

const DEFAULT_NAME = 'audio.webm';
const START_TIMEOUT_MS = 15_000;
const DOWNLOAD_TIMEOUT_MS = 30_000;
const DOWNLOAD_SIGNED_SECONDS = 300;
const REFRESHING = 'Refreshing audio access...';
const NO_ACCESS = 'Could not refresh audio access. Check your connection and retry.';

/**
 * Left and down go back, right and up go forward, by 5 seconds a key press.
 */
const KEY_SECONDS = { ArrowLeft: -5, ArrowDown: -5, ArrowRight: 5, ArrowUp: 5 };

const LABELS: PlayerLabels = {
  back: 'Skip back 10s',
  forward: 'Skip forward 10s',
  play: 'Play',
  pause: 'Pause',
  seek: 'Seek audio playback',
  volume: 'Audio volume',
};

/**
 * A status without an entry, such as 'failed', shows no text here; the failure has an alert of its
 * own.
 */
const DOWNLOAD_TEXTS: Readonly<Record<string, string>> = {
  running: 'Preparing audio download...',
  saved: 'Audio saved.',
  cancelled: 'Audio save cancelled.',
  'download-started': 'Audio download started.',
};

async function downloadAudio({ source, location }: MediaAccess, fileName: string) {
  // The clock starts before the address is signed, so the 30 seconds cover signing, the request
  // and reading the body together. A signing that takes longer leaves the fetch with a signal that
  // has already fired.
  const signal = AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS);
  // A stored file gets a newly signed address for the download, since the one in the player may
  // have run out; a file without a location is fetched from the player's own source.
  const reply = await fetch(location ? await signStoredMedia(location, DOWNLOAD_SIGNED_SECONDS) : source, { signal });
  // fetch does not reject for an HTTP error, and without this check the error's body would be
  // saved as the audio file.
  if (!reply.ok) throw new Error('Audio download failed');
  return saveAttachment(await reply.blob(), toDownloadName(fileName, DEFAULT_NAME));
}

/**
 * The values come from untyped metadata, so both go through Number. A duration of 61.6 and a
 * recording time of 65 give 'Duration: 62s • Recording: 65s'. A duration that is zero, absent or
 * not a number gives no text at all, even if there is a recording time.
 */
function describeLength(duration: unknown, recordingTime: unknown): string {
  const seconds = (value: unknown) => `${Math.round(Number(value))}s`;
  if (!Number(duration)) return '';
  return `Duration: ${seconds(duration)}${Number(recordingTime) ? ` • Recording: ${seconds(recordingTime)}` : ''}`;
}

export function AudioBlock(props: BlockSlotProps) {
  const { data } = props;
  const { duration, recordingTime } = asRecord(data.metadata);
  const fileName = data.fileName || DEFAULT_NAME;
  const access = useMediaAccess(data);
  // The ref and the events belong on the audio element below; the rest, with the state and the
  // retry, goes to the controls and the alerts.
  const { ref, events, ...playback } = usePlayback<HTMLAudioElement>(access, duration, START_TIMEOUT_MS);
  const [saving, download] = useDownload(() => downloadAudio(access, fileName));

  // This return has to stay below the hooks above, which React needs in the same order at each
  // render.
  if (!access.source) {
    const missing = access.location ? 'Private audio file - access expired or unavailable' : 'Audio file not available';
    return (
      <div className={cx('audio-block-placeholder', styles.empty, access.isRefreshing && styles.audioPlace)}>
        <p>
          <Music aria-hidden /> {access.isRefreshing ? REFRESHING : missing}
        </p>
        {access.hasFailed && (
          <PlayerAlert message={NO_ACCESS}>
            <Button variant="outline" size="sm" onClick={access.renew}>
              Refresh Access
            </Button>
          </PlayerAlert>
        )}
      </div>
    );
  }

  const verb = playback.failure === 'start' ? 'play' : 'load';
  // A failed access hides a playback failure, so that one alert is shown at a time. Any error also
  // switches off playing in the controls, which leaves Retry as the way on.
  const error = access.hasFailed
    ? NO_ACCESS
    : playback.failure && `Could not ${verb} this audio. Check your connection and retry.`;
  const isBusy = access.isRefreshing || playback.isStarting;
  return (
    <div className={cx('audio-block', styles.block)}>
      <div className={styles.card}>
        <audio ref={ref} src={access.source} preload="metadata" {...events}>
          <track kind="captions" label="Captions unavailable" />
        </audio>
        <div className={styles.header}>
          <Music aria-hidden />
          <div className={styles.name}>
            {fileName}
            <small>{describeLength(duration, recordingTime)}</small>
          </div>
          <span role="status" className={styles.note}>
            {access.isRefreshing
              ? REFRESHING
              : playback.isStarting
                ? 'Starting audio...'
                : DOWNLOAD_TEXTS[saving.status]}
          </span>
          <Button
            variant="ghost"
            size="icon"
            aria-label="Download audio file"
            title="Download audio file"
            busy={saving.status === 'running'}
            onClick={download}
          >
            <Download aria-hidden />
          </Button>
        </div>
        {saving.status === 'failed' && (
          <PlayerAlert message="Could not save this audio. Check your connection and try Download again. For files over 50 MB, use the web app." />
        )}
        {error && (
          <PlayerAlert message={error}>
            <Button variant="outline" size="sm" disabled={isBusy} onClick={playback.retry}>
              Retry audio
            </Button>
          </PlayerAlert>
        )}
        <PlayerControls
          playback={playback}
          labels={LABELS}
          keySeconds={KEY_SECONDS}
          canPlay={!error && !access.isRefreshing}
        />
      </div>
      <Caption {...props} text={runText(data.children?.[0])} />
    </div>
  );
}
