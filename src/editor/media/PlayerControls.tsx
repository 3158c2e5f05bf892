/*
 * Draws the bar of buttons and sliders that works a player, and the alert shown for a player's
 * failures. The bar holds no state: position, length and volume come from the playback object, and
 * its controls call that object's methods, so a change shows with the next render. Labels, arrow
 * key steps and further buttons are supplied by the player that uses the bar.
 */
import { Pause, Play, RotateCcw, RotateCw, Volume2 } from 'lucide-react';
import type { KeyboardEvent, ReactNode } from 'react';
import { Button } from '../../kit';
import styles from './media.module.css';
import { formatPlaybackTime } from './playbackTime';
import type { Playback } from './usePlayback';

/**
 * The button titles below spell out "10s" and have to change along with this number.
 */
const SKIP_SECONDS = 10;

export interface PlayerLabels {
  back: string;
  forward: string;
  play: string;
  pause: string;
  seek: string;
  volume: string;
}

interface PlayerControlsProps {
  playback: Playback;
  labels: PlayerLabels;
  /**
   * Governs the play button alone; skipping, seeking and volume stay usable without it.
   */
  canPlay: boolean;
  /** How many seconds each arrow key moves on the seek bar. */
  keySeconds: Readonly<Record<string, number>>;
  /** Further buttons at the end. */
  children?: ReactNode;
}

export function PlayerControls({ playback, labels, canPlay, keySeconds, children }: PlayerControlsProps) {
  const { isPlaying, time, duration, seek } = playback;
  const onSeekKey = (event: KeyboardEvent) => {
    // A key missing from the table is left to the browser, while a key with 0 is swallowed without
    // effect. With { ArrowLeft: -5, ArrowUp: 0 } at 12 seconds, ArrowLeft seeks to 7 and ArrowUp
    // does nothing.
    const step = keySeconds[event.key];
    if (step === undefined) return;
    // Otherwise the range input would also move by its own step and seek a second time through
    // onChange.
    event.preventDefault();
    if (step !== 0) seek(time + step);
  };
  // Builds both skip buttons. The sum goes to seek as it is: skipping back at 4 seconds passes -6.
  const skip = (seconds: number, label: string, title: string, icon: ReactNode) => (
    <Button variant="ghost" size="icon" aria-label={label} title={title} onClick={() => seek(time + seconds)}>
      {icon}
    </Button>
  );
  // The seek bar has the step "any", so it can stand at fractions of a second while playing. Its
  // value text gives screen readers "0:05 of 0:30" instead of a bare number.
  return (
    <div className={styles.controls}>
      {skip(-SKIP_SECONDS, labels.back, 'Skip back 10s', <RotateCcw aria-hidden />)}
      <Button
        variant="secondary"
        size="icon"
        aria-label={isPlaying ? labels.pause : labels.play}
        title={isPlaying ? 'Pause' : 'Play'}
        data-play-button
        disabled={!canPlay}
        onClick={playback.toggle}
      >
        {isPlaying ? <Pause aria-hidden /> : <Play aria-hidden />}
      </Button>
      {skip(SKIP_SECONDS, labels.forward, 'Skip forward 10s', <RotateCw aria-hidden />)}
      <div className={styles.timeline}>
        {formatPlaybackTime(time)}
        <input
          type="range"
          aria-label={labels.seek}
          aria-valuetext={`${formatPlaybackTime(time)} of ${formatPlaybackTime(duration)}`}
          min={0}
          max={duration}
          step="any"
          value={time}
          onChange={(event) => seek(event.target.valueAsNumber)}
          onKeyDown={onSeekKey}
        />
        {formatPlaybackTime(duration)}
      </div>
      <div className={styles.volume}>
        <Volume2 aria-hidden />
        <input
          type="range"
          aria-label={labels.volume}
          min={0}
          max={1}
          step={0.1}
          value={playback.volume}
          onChange={(event) => playback.changeVolume(event.target.valueAsNumber)}
        />
      </div>
      {children}
    </div>
  );
}

/** A failure under a player, with the button that tries again where that can help. */
export function PlayerAlert({ message, children }: { message: string; children?: ReactNode }) {
  // The role makes screen readers announce the message when it appears. The children stand outside
  // that paragraph, so a button's label is not part of the announcement.
  return (
    <div className={styles.alert}>
      <p role="alert" className={styles.error}>
        {message}
      </p>
      {children}
    </div>
  );
}
