import { type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react';
import { logger } from '../../shared/logger';
import { withTimeout } from '../../shared/withTimeout';
import { effectiveDuration } from './playbackTime';
import type { MediaAccess } from './useMediaAccess';

export type PlaybackFailure = 'load' | 'decode' | 'format' | 'start';

const ABORTED = 1;
const FAILURE_BY_CODE: Readonly<Record<number, PlaybackFailure>> = { 3: 'decode', 4: 'format' };

/** The state and the commands of one audio or video element. Spread `events` on it and give it `ref`. */
export function usePlayback<Media extends HTMLMediaElement>(
  access: MediaAccess,
  storedDuration: unknown,
  startTimeoutMs?: number,
) {
  const ref = useRef<Media>(null);
  const [isPlaying, setPlaying] = useState(false);
  const [isStarting, setStarting] = useState(false);
  const [time, setTime] = useState(0);
  const [reported, setReported] = useState(0);
  const [volume, setVolume] = useState(1);
  const [failure, setFailure] = useState<PlaybackFailure | null>(null);
  const hasRenewedAfterError = useRef(false);
  const duration = effectiveDuration(time, reported, storedDuration);

  // A file that loads or fails before its player is on the page does so unheard, so it starts again.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the element appears with its address
  useLayoutEffect(() => {
    const media = ref.current;
    if (media && (media.error || media.readyState > 0)) media.load();
  }, [access.source]);

  /** Loading resets the element; `onLoadedMetadata` brings it back to where it was. */
  async function reload(): Promise<void> {
    await access.renew();
    ref.current?.load();
  }

  type MediaEvent = SyntheticEvent<Media>;
  const events = {
    onPlay: () => setPlaying(true),
    // An address that has played may expire again, and is then renewed again.
    onPlaying: () => {
      hasRenewedAfterError.current = false;
    },
    onPause: () => setPlaying(false),
    onEmptied: () => setPlaying(false),
    onTimeUpdate: ({ currentTarget }: MediaEvent) => currentTarget.readyState > 0 && setTime(currentTarget.currentTime),
    onDurationChange: ({ currentTarget }: MediaEvent) => setReported(currentTarget.duration),
    onLoadedMetadata: ({ currentTarget }: MediaEvent) => {
      if (time > 0) currentTarget.currentTime = time;
    },
    onVolumeChange: ({ currentTarget }: MediaEvent) => setVolume(currentTarget.volume),
    onCanPlay: () => setFailure(null),
    onError: ({ currentTarget }: MediaEvent) => {
      const code = currentTarget.error?.code ?? 0;
      if (code === ABORTED) return;
      setPlaying(false);
      setFailure(FAILURE_BY_CODE[code] ?? 'load');
      // Browsers report an expired address under several codes, so each of them gets one renewal.
      if (!access.location || hasRenewedAfterError.current) return;
      hasRenewedAfterError.current = true;
      void reload();
    },
  };

  async function toggle(): Promise<void> {
    const media = ref.current;
    if (!media) return;
    if (!media.paused) return media.pause();
    setStarting(true);
    setFailure(null);
    try {
      await (startTimeoutMs ? withTimeout(media.play(), startTimeoutMs, 'Audio playback timed out') : media.play());
    } catch (error) {
      const name = error instanceof Error ? error.name : '';
      logger.error(`Error playing ${media.localName}`, name);
      media.pause();
      // An abort means that the element was paused or reloaded meanwhile.
      if (name !== 'AbortError') setFailure((shown) => shown ?? (name === 'NotSupportedError' ? 'format' : 'start'));
    }
    setStarting(false);
  }

  function seek(seconds: number): void {
    const target = Math.min(duration, Math.max(0, seconds));
    if (ref.current) ref.current.currentTime = target;
    setTime(target);
  }

  function changeVolume(level: number): void {
    if (ref.current) ref.current.volume = level;
  }

  function retry(): void {
    setFailure(null);
    void reload();
  }

  return { ref, events, isPlaying, isStarting, time, duration, volume, failure, toggle, seek, changeVolume, retry };
}

export type Playback = Omit<ReturnType<typeof usePlayback>, 'ref' | 'events'>;
