/*
 * Shows one AudioCapture and passes the buttons on to it. The capture is created once, started on
 * mount and closed on unmount, while its store supplies status, clock, words and save. Status
 * picks the title and placeholder, and the presence of a save replaces the buttons with its
 * progress. Once saved, the dialog closes itself and opens the new page.
 */
import { Check, Pause, Play } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { formatRecorderClock } from '../../shared/clockText';
import { buildPagePath } from '../../shared/pagePaths';
import capture from '../capture.module.css';
import type { SaveProgress } from '../recordings/RecordingSave';
import { describeSavedAudio } from '../recordings/recordingTexts';
import { SaveStatus } from '../recordings/SaveStatus';
import { AudioCapture, type AudioCaptureState } from './AudioCapture';
import styles from './AudioRecorderDialog.module.css';

const NO_WORDS = 'Your words are recorded, but cannot be shown while you speak.';
/**
 * Shared by recording and paused, so that the title does not change when the user pauses.
 */
const RECORDING = { title: 'Recording...', placeholder: 'Start speaking to see transcription...' };
/**
 * Keyed by the status type, so a status added to AudioCaptureState does not compile until it has
 * texts here.
 */
const TEXTS: Record<AudioCaptureState['status'], { title: string; placeholder: string }> = {
  failedToStart: { title: 'Recording could not start', placeholder: 'No audio captured.' },
  starting: { title: 'Starting recording...', placeholder: 'Waiting for microphone access...' },
  recording: RECORDING,
  paused: RECORDING,
  stopped: { title: 'Audio recording', placeholder: 'Recording stopped.' },
};

interface AudioRecorderDialogProps {
  userId: string;
  username?: string;
  /**
   * Milliseconds from Date.now() at the moment the dialog was asked for. The capture compares
   * against it, because loading the dialog can take long on a poor connection.
   */
  askedAt: number;
  onClose: () => void;
}

/** Records from the moment it is mounted, unless that comes too late. */
export function AudioRecorderDialog({ userId, username = 'User', askedAt, onClose }: AudioRecorderDialogProps) {
  const { showNotification } = useNotification();
  // The initializer runs for the first render only. Calling new AudioCapture in the body would
  // create another capture on each render and lose the one that is running.
  const [recording] = useState(() => new AudioCapture(userId, showNotification));
  // An effect event, so that askedAt is read without being a dependency. As one, a changed value
  // would run the cleanup and end the recording.
  const start = useEffectEvent(() => recording.startIfExpected(askedAt));
  useEffect(() => {
    start();
    // Unmounting by any route stops the recording and lets its save go on without the dialog. The
    // method can be returned bare because it is an arrow property.
    return recording.closeAudioRecorder;
  }, [recording]);
  const { status, error, elapsed, transcript, showsWords, save } = useStore(recording.store);

  const followSave = useEffectEvent((progress: SaveProgress) => {
    // A failed save is announced, but the dialog stays open with SaveStatus in place.
    if (progress.phase === 'failed') showNotification({ type: 'error', message: `Error: ${progress.message}` });
    if (progress.phase !== 'saved') return;
    // Uses transcript.settled, into which the capture has merged the last interim words before the
    // save starts.
    showNotification({ type: 'success', message: describeSavedAudio(transcript.settled, progress.saved) });
    onClose();
    navigateInApp(buildPagePath(progress.saved.pageId));
  });
  // subscribe returns its own unsubscribe function, which serves as the cleanup. After the dialog
  // is gone this handler therefore no longer navigates, and a detached save reports elsewhere.
  useEffect(() => save?.store.subscribe(followSave), [save]);

  // The scrolling paragraph. Each new transcript moves it to its end, so the latest words stay in
  // view.
  const box = useRef<HTMLParagraphElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new words are the reason to scroll
  useEffect(() => void box.current?.scrollTo(0, box.current.scrollHeight), [transcript]);

  // Outside these two states there is no running capture to act on, so Pause and Finish show as
  // busy while the microphone is being opened.
  const isRunning = status === 'recording' || status === 'paused';
  const isPaused = status === 'paused';
  // The footer depends on order: a save comes first, then "Try again" after a failed start, then
  // the recording buttons. The avatar spreads the name into code points, so an emoji at its start
  // is not cut in half, and an empty name gives "U". NO_WORDS replaces the placeholder only during
  // a recording whose words cannot be shown.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{TEXTS[status].title}</DialogTitle>
        </DialogHeader>
        <div className={styles.speaker}>
          <span className={styles.avatar} data-live={status === 'recording'} aria-hidden>
            {[...username][0]?.toUpperCase() ?? 'U'}
          </span>
          <span role="timer" aria-label="Time recorded" className={styles.clock}>
            {formatRecorderClock(elapsed)}
          </span>
        </div>
        <p ref={box} className={cx(capture.card, styles.transcript)}>
          {transcript.settled} <em className={capture.muted}>{transcript.interim}</em>
          {!transcript.settled && !transcript.interim && (
            <span className={capture.muted}>{isRunning && !showsWords ? NO_WORDS : TEXTS[status].placeholder}</span>
          )}
        </p>
        {error && (
          <p role="alert" className={capture.error}>
            {error}
          </p>
        )}
        {save ? (
          <SaveStatus save={save} describeFailure={(message) => `Error: ${message}`} />
        ) : status === 'failedToStart' ? (
          <DialogFooter>
            <Button onClick={recording.startAudioRecording}>Try again</Button>
          </DialogFooter>
        ) : (
          <DialogFooter>
            <Button
              variant="outline"
              busy={!isRunning}
              onClick={isPaused ? recording.resumeAudioRecording : recording.pauseAudioRecording}
            >
              {isPaused ? <Play aria-hidden /> : <Pause aria-hidden />}
              {isPaused ? 'Resume' : 'Pause'}
            </Button>
            <Button busy={!isRunning} onClick={recording.finishRecording}>
              <Check aria-hidden /> Finish
            </Button>
          </DialogFooter>
        )}
      </DialogContent>
    </Dialog>
  );
}
