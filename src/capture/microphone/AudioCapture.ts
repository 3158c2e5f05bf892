/*
 * Records the microphone together with a live transcript and passes the result to a RecordingSave.
 * Starting puts the media, the clock and the words into running, which pausing and resuming act
 * on. Finishing or closing only stops the media; its finished promise then leads to the save,
 * whatever ended the recording. Progress goes out through the store, which the dialog reads.
 */
import { createStore } from 'zustand/vanilla';
import type { TextNotice } from '../../core/notices/NotificationProvider';
import { insecureAddressReason } from '../../platform/secureContext';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import {
  joinTranscript,
  type LiveTranscript,
  NO_TRANSCRIPT,
  startServerTranscript,
  startSpeechTranscript,
  type TranscriptText,
} from '../recordings/liveTranscript';
import { MediaCapture } from '../recordings/MediaCapture';
import { RecordingClock } from '../recordings/RecordingClock';
import { RecordingSave } from '../recordings/RecordingSave';
import {
  buildAudioRecordingFileName,
  DEFAULT_AUDIO_TYPE,
  isAndroidUserAgent,
  MICROPHONE_SETTINGS,
  pickAudioRecorderMimeType,
  stopTracks,
} from '../recordings/recorderRules';
import { guardAgainstUnload } from '../recordings/unsavedRecordings';
import { isStillExpected } from './isStillExpected';

export interface AudioCaptureState {
  status: 'starting' | 'recording' | 'paused' | 'stopped' | 'failedToStart';
  /** Why it could not start, or why there is nothing to save. */
  error: string | null;
  elapsed: number;
  transcript: TranscriptText;
  /** Whether words can appear while somebody speaks. */
  showsWords: boolean;
  /**
   * Null until a recording has ended with some audio in it.
   */
  save: RecordingSave | null;
}

const OPENED_LATE = 'This opened late, because there was no connection. Nothing has been recorded yet.';

function acquireMicrophone(): Promise<MediaStream> {
  // Both checks come before getUserMedia, so nobody is asked for permission in a browser that
  // could not record anyway. What they throw is caught in startAudioRecording, like a refused
  // permission.
  if (!navigator.mediaDevices?.getUserMedia) throw new Error('Microphone capture is not available in this browser');
  if (typeof MediaRecorder === 'undefined') throw new Error('Audio recording is not available in this browser');
  return navigator.mediaDevices.getUserMedia({ audio: MICROPHONE_SETTINGS });
}

function describeStartFailure(error: unknown): string {
  // An insecure address is named first, because browsers withhold the microphone there and advice
  // about permissions would not help.
  const insecure = insecureAddressReason();
  if (insecure) return insecure;
  if (error instanceof Error && ['NotAllowedError', 'PermissionDeniedError'].includes(error.name)) {
    return 'Allow microphone access in your browser or device settings, then try again. No recording was started.';
  }
  const reason = errorText(error, 'Unknown error');
  return `Could not start recording: ${reason}. Check that your microphone is available, then try again.`;
}

/** One recording of the microphone. It outlives its dialog: closing that, or unplugging the microphone, saves it. */
export class AudioCapture {
  readonly store = createStore<AudioCaptureState>(() => ({
    status: 'starting',
    error: null,
    elapsed: 0,
    transcript: NO_TRANSCRIPT,
    showsWords: true,
    save: null,
  }));
  /**
   * Null before the start and again once the media has ended; pausing, resuming and finishing do
   * nothing then.
   */
  private running: { media: MediaCapture; clock: RecordingClock; words: LiveTranscript | null } | null = null;
  /** The address at which the dialog was closed; null while it is open. */
  private closedAt: string | null = null;

  constructor(
    private readonly userId: string,
    private readonly notify: (notice: TextNotice) => void,
  ) {}

  /**
   * Checks only the automatic start. The dialog's "Try again" calls startAudioRecording directly,
   * since that press is a fresh request.
   */
  startIfExpected(askedAt: number): void {
    if (isStillExpected(askedAt)) void this.startAudioRecording();
    else this.store.setState({ status: 'failedToStart', error: OPENED_LATE });
  }

  /**
   * An arrow property, like the other controls, so that the dialog can hand it to a button without
   * losing this.
   */
  startAudioRecording = async (): Promise<void> => {
    this.store.setState({ status: 'starting', error: null });
    let microphone: MediaStream | null = null;
    try {
      microphone = await acquireMicrophone();
      // The dialog may close while the permission prompt is open. running is still null then, so
      // closing had nothing to stop, and the stream must be released here or the microphone would
      // stay on.
      if (this.closedAt) return stopTracks(microphone);
      const media = new MediaCapture(this.userId, microphone, {
        mimeType: pickAudioRecorderMimeType(),
        defaultType: DEFAULT_AUDIO_TYPE,
      });
      const clock = new RecordingClock((elapsed) => this.store.setState({ elapsed }));
      clock.run();
      const words = this.startTranscript(microphone, media.finished);
      this.running = { media, clock, words };
      this.store.setState({ status: 'recording', showsWords: words !== null });
      const stream = microphone;
      // Attached at the start and not in finishRecording, so that a recording which ends by
      // itself, such as when the microphone is unplugged, is saved in the same way.
      void media.finished.then((audio) =>
        this.saveTranscriptionToTalvoDocs(audio, media.hasFilledRoom, stream, clock, words),
      );
    } catch (error) {
      stopTracks(microphone);
      // After closing, nobody waits for this start any more, so its failure is neither logged nor
      // shown.
      if (this.closedAt) return;
      logger.error('Error starting recording:', error);
      const message = describeStartFailure(error);
      this.store.setState({ status: 'failedToStart', error: message });
      this.notify({ type: 'error', message });
    }
  };

  pauseAudioRecording = (): void => {
    if (!this.running) return;
    // Goes through the media, the clock and the words, the last of which may be null. Anything
    // added to running needs a pause method too.
    for (const part of Object.values(this.running)) part?.pause();
    this.store.setState({ status: 'paused' });
  };

  resumeAudioRecording = (): void => {
    if (!this.running) return;
    this.running.media.resume();
    this.running.clock.run();
    this.running.words?.resume();
    this.store.setState({ status: 'recording' });
  };

  finishRecording = (): void => this.running?.media.stop();

  /** The dialog goes away; what was recorded is still saved, and the frame shows how that goes. */
  closeAudioRecorder = (): void => {
    // Set before the media is stopped, because saveTranscriptionToTalvoDocs reads it later to see
    // whether the dialog is gone. The address is taken now, since the user may have moved on by
    // the time the save exists.
    this.closedAt = location.href;
    this.finishRecording();
    const { save } = this.store.getState();
    // Covers a save that already exists and is not through. If the recording has only just been
    // stopped, there is none yet, and saveTranscriptionToTalvoDocs detaches it after creating it.
    if (save && save.store.getState().phase !== 'saved') save.detach(this.closedAt);
  };

  private startTranscript(microphone: MediaStream, until: Promise<unknown>): LiveTranscript | null {
    const onChange = (transcript: TranscriptText) => this.store.setState({ transcript });
    const showNoWords = () => this.store.setState({ showsWords: false });
    // The server transcript works from this same stream, whereas the browser's speech recognition
    // below is not given one.
    if (isAndroidUserAgent()) return startServerTranscript(this.userId, microphone, onChange, showNoWords);
    return startSpeechTranscript({
      onChange,
      restarts: true,
      onListening: () => this.notify({ type: 'info', message: 'Listening...', duration: 2000, until }),
      onUnavailable: (error) => {
        logger.warn('[AudioCapture] The browser does not transcribe:', error);
        showNoWords();
        this.notify({
          type: 'warning',
          message: 'Your browser cannot write down your words right now. The recording goes on.',
          duration: 5000,
          until,
        });
      },
    });
  }

  private async saveTranscriptionToTalvoDocs(
    audio: Blob,
    hasFilledRoom: boolean,
    microphone: MediaStream,
    clock: RecordingClock,
    words: LiveTranscript | null,
  ) {
    // Cleared first, so that a press on pause or finish during the waits below no longer reaches
    // media that has ended.
    this.running = null;
    clock.pause();
    this.store.setState({ status: 'stopped' });
    // The words are told to finish while the stream is still live, but are awaited only after its
    // tracks have stopped. The microphone is thus off while the last words come in.
    const lastWords = words?.finish();
    stopTracks(microphone);
    // guardAgainstUnload runs at once, and the function it returns runs when the words have
    // settled, so the guard covers just this wait. Without a transcript neither is called.
    await lastWords?.finally(guardAgainstUnload());
    // With no bytes there is nothing to save: the state keeps the error, and save stays null.
    if (audio.size === 0) {
      const message = 'Error: No audio data was captured';
      this.store.setState({ error: message });
      return this.notify({ type: 'error', message });
    }
    const fileName = buildAudioRecordingFileName(new Date());
    // Read after the wait, so that words which arrived during it are included.
    const transcript = joinTranscript(this.store.getState().transcript);
    const details = {
      mode: 'audio',
      fileName,
      filePath: `${this.userId}/${fileName}`,
      duration: clock.seconds,
      mimeType: audio.type,
      transcript,
      recordedAt: clock.startedAt,
      hasFilledRoom,
    } as const;
    const save = new RecordingSave(this.userId, details, () => audio);
    // Words that were still interim now count as settled, so the dialog shows and describes the
    // same text that is saved.
    this.store.setState({ save, transcript: { settled: transcript, interim: '' } });
    // Needed when the dialog closed before this save existed. It comes before run, so the save is
    // already detached when it starts.
    if (this.closedAt) save.detach(this.closedAt);
    await save.run();
  }
}
