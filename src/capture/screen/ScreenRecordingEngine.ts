/*
 * Takes one account's screen recording from preview to saved page, publishing its progress in a
 * zustand store. The status runs from `idle` through `preparing`, `recording` or `paused`, and
 * `stopping` back to `idle`. In a browser, `ScreenSources` supplies the mixed stream,
 * `MediaCapture` records it, and its `finished` promise leads to the save. With the native
 * recorder there is no stream here: the answer to Stop or the stop event brings a result, which is
 * saved unless the shell has already done so. Streams are released before saving starts, and a
 * save can be detached to free the recorder.
 */
import { createStore } from 'zustand/vanilla';
import { stopWhenReady } from '../../platform/subscriptions';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { NO_TRANSCRIPT } from '../recordings/liveTranscript';
import { MediaCapture } from '../recordings/MediaCapture';
import { RecordingSave } from '../recordings/RecordingSave';
import { buildScreenRecordingFileName, pickVideoRecorderMimeType } from '../recordings/recorderRules';
import type { RecordingDetails } from '../recordings/recordingsService';
import { guardAgainstUnload } from '../recordings/unsavedRecordings';
import {
  type NativeRecordingResult,
  onNativeAndroidRecordingStopped,
  readNativeRecordingFile,
  startNativeAndroidRecording,
  stopNativeAndroidRecording,
  usesNativeScreenRecorder,
} from './nativeRecorder';
import { retryNativeSave } from './nativeRetries';
import { toWorkingOptions, type WorkingOptions } from './recordingOptions';
import { ScreenSources } from './ScreenSources';
import { ScreenTake } from './ScreenTake';
import { isRecording, type ScreenRecorderState } from './screenRecorderState';

/** Gives a newly mixed picture its first frame before recording starts. */
const START_DELAY_MS = 100;

/**
 * The part of the state that goes with held streams. `cleanup` spreads it over the store, while
 * the error, the options and the save are left out and so survive a cleanup.
 */
const RELEASED = {
  recordingTime: 0,
  transcript: NO_TRANSCRIPT,
  isPreviewActive: false,
  streams: null,
  liveSources: null,
};

/** The screen recorder of one account. It lives outside its screen, so that leaving the screen loses no recording. */
export class ScreenRecordingEngine {
  readonly store = createStore<ScreenRecorderState>(() => ({
    ...RELEASED,
    recordingStatus: 'idle',
    error: null,
    settingsLoaded: false,
    recordingOptions: toWorkingOptions({}),
    save: null,
    lastSavedRecording: null,
  }));
  /**
   * A stop event without a file address is ignored, as there would be nothing to read or save.
   */
  readonly stopListening = stopWhenReady(
    onNativeAndroidRecordingStopped((result) => result?.fileUri && void this.finalizeNativeRecording(result)),
    (error) => logger.warn('[useScreenRecording] Could not follow the native recorder:', error),
  );
  /**
   * Field initialisers run in order, so `store` has to stand above these two.
   */
  private readonly get = this.store.getState;
  private readonly set = this.store.setState;
  private sources: ScreenSources | null = null;
  private take: ScreenTake | null = null;
  private isShown = false;
  /** What is known of the last native recording. Stop and the stop event may both report it, and it is saved once. */
  private native: {
    /**
     * The pending result of the take's `finish()`. It is undefined when a native recording is
     * reported while no take is running here.
     */
    facts: Promise<Partial<RecordingDetails>> | undefined;
    /**
     * Turns true once a report is acted on for good. A `saving` report leaves it false, so that
     * the later report still gets through.
     */
    isHandled: boolean;
    fileUri?: string;
  } | null = null;

  constructor(readonly userId: string) {}

  /** The recorder is on screen until the returned function is called; a running web recording is then stopped and saved. */
  show = (): (() => void) => {
    this.isShown = true;
    this.set({ lastSavedRecording: null, error: null });
    return () => {
      this.isShown = false;
      this.detachSave();
      // A native take ignores `stop()` and records on. Without a take, the preview's streams are
      // released, except in `stopping`, where a recording is still on its way to being saved and
      // will set the status itself.
      if (this.take) this.take.stop();
      else if (this.get().recordingStatus !== 'stopping') this.cleanup();
    };
  };

  /**
   * The options go into the store first, because `ScreenSources` reads them back from there when
   * it mutes and describes. Switching the microphone also has to reach the take, which pauses or
   * resumes its transcript.
   */
  setRecordingOptions = (change: Partial<WorkingOptions>): void => {
    const before = this.get().recordingOptions;
    this.set({ recordingOptions: { ...before, ...change } });
    this.sources?.applyMuting();
    this.set({ liveSources: this.sources?.describe() ?? null });
    if (before.includeMicrophone !== this.get().recordingOptions.includeMicrophone) this.updateTake();
  };

  /**
   * The status goes back to `idle` although the preview runs, because `startRecording` is accepted
   * from `idle` only.
   */
  startPreview = (): Promise<void> =>
    this.prepare(async () => {
      if (!usesNativeScreenRecorder()) await this.acquire();
      this.set({ isPreviewActive: true, recordingStatus: 'idle' });
    });

  startRecording = (): Promise<void> =>
    this.prepare(async () => {
      const { includeMicrophone, quality } = this.get().recordingOptions;
      // Forgets the previous native recording before the new one starts, so that its handled mark
      // and facts cannot be taken for the new one's.
      this.native = null;
      if (usesNativeScreenRecorder()) await startNativeAndroidRecording({ includeMicrophone, quality });
      const media = usesNativeScreenRecorder() ? null : await this.recordInBrowser();
      // The take's clock runs from its construction, so it is made after the permission prompts
      // and the start delay, which must not count as recorded time.
      const take = new ScreenTake(this.userId, media, this.set);
      this.take = take;
      // An earlier failed save may still be in the store. It is let go only now, so a start that
      // fails leaves it in place.
      this.detachSave();
      this.set({ isPreviewActive: true, recordingStatus: 'recording' });
      // Not awaited: the recording must not wait for the transcript. With the native recorder
      // there are no sources, so null is passed and the take opens a microphone of its own.
      if (includeMicrophone) void take.startLiveTranscript(this.sources?.microphone ?? null);
      // Web recordings are saved from here whatever ended them: the Stop button, the end of screen
      // sharing or leaving the screen.
      void take.media?.finished.then((media) => this.saveWebRecording(take, media));
    });

  pauseRecording = (): void => this.setPaused(true);
  resumeRecording = (): void => this.setPaused(false);

  stopRecording = async (): Promise<void> => {
    if (!this.take || !isRecording(this.get())) return;
    this.set({ recordingStatus: 'stopping' });
    // Stopping makes `finished` resolve, and the save follows from there.
    if (this.take.media) return this.take.stop();
    try {
      await this.finalizeNativeRecording(await stopNativeAndroidRecording());
    } catch (error) {
      logger.error('[useScreenRecording] The native recorder did not stop:', error);
      // Ends the clock and transcript but keeps their facts in `native`, unhandled, so a stop
      // event that still arrives can be saved with them.
      this.endNativeTake();
      this.cleanup();
      this.set({ error: `Failed to save recording: ${errorText(error, 'Unknown error')}` });
    }
  };

  private async prepare(work: () => Promise<void>): Promise<void> {
    // Lets one start through at a time: a second click finds `preparing` and does nothing.
    if (this.get().recordingStatus !== 'idle') return;
    this.set({ recordingStatus: 'preparing', error: null });
    try {
      await work();
    } catch (error) {
      logger.error('[useScreenRecording] Could not start:', error);
      // A camera that is refused at "Record" leaves the running preview as it is.
      if (!this.get().isPreviewActive) this.cleanup();
      this.set({ recordingStatus: 'idle', error: errorText(error, 'The recording could not start.') });
    }
  }

  private async acquire(): Promise<MediaStream> {
    // The preview's sources are used again for the recording, so streams already held are not
    // asked for twice. After a cleanup a new object is needed, since a released one refuses to
    // deliver.
    this.sources ??= new ScreenSources(() => this.get().recordingOptions, this.onScreenEnded);
    // Kept in a local because `cleanup` can clear the field while a permission prompt is open.
    const { sources } = this;
    const composite = await sources.acquireMediaStreams();
    this.set({
      streams: { screen: sources.screen, webcam: sources.webcam, composite },
      liveSources: sources.describe(),
    });
    return composite;
  }

  private async recordInBrowser(): Promise<MediaCapture> {
    const stream = await this.acquire();
    await new Promise((resolve) => setTimeout(resolve, START_DELAY_MS));
    // Sharing can end during the delay. A stream is inactive once its tracks have all ended, and
    // recording it would give nothing.
    if (!stream.active) throw new Error('All media tracks are ended. Please restart screen sharing.');
    const { format, quality } = this.get().recordingOptions;
    return new MediaCapture(this.userId, stream, {
      mimeType: pickVideoRecorderMimeType(format),
      videoBitsPerSecond: quality === 'high' ? 5_000_000 : 2_500_000,
      defaultType: `video/${format}`,
      onError: this.onRecorderError,
    });
  }

  private onRecorderError = ({ error }: ErrorEvent): void => {
    const isStopping = this.get().recordingStatus === 'stopping';
    this.set({
      error: isStopping ? 'Recording failed while stopping' : `Recording failed: ${errorText(error, 'Unknown error')}`,
    });
  };

  private onScreenEnded = (): void => {
    // `cleanup` does not touch the error, so this message stays visible after the streams are
    // gone.
    this.set({ error: this.take ? 'Screen sharing ended. Finalizing recording...' : 'Screen sharing was cancelled' });
    if (this.take) this.take.stop();
    else this.cleanup();
  };

  private setPaused(isPaused: boolean): void {
    // A native take has no `media` and cannot be paused from here.
    if (!this.take?.media || !isRecording(this.get())) return;
    // Must come before `updateTake`, which derives the pause from the stored status.
    this.set({ recordingStatus: isPaused ? 'paused' : 'recording' });
    this.updateTake();
  }

  private updateTake(): void {
    const { recordingStatus, recordingOptions } = this.get();
    this.take?.follow({ isPaused: recordingStatus !== 'recording', isMuted: !recordingOptions.includeMicrophone });
  }

  /**
   * Pass `stopping` when a save follows: `prepare` then refuses a new start until the save has set
   * the status to `idle` or been detached.
   */
  private cleanup(recordingStatus: 'idle' | 'stopping' = 'idle'): void {
    this.sources?.release();
    this.sources = null;
    this.set({ ...RELEASED, recordingStatus });
  }

  private async saveWebRecording(take: ScreenTake, media: Blob): Promise<void> {
    this.take = null;
    const hasFilledRoom = take.media?.hasFilledRoom;
    // `finish()` pauses the clock and ends the transcript before its first await, so both are done
    // when `cleanup` releases the microphone on the next line.
    const finishing = take.finish();
    this.cleanup('stopping');
    // `guardAgainstUnload()` is called at once, and what it returns runs when the facts are in or
    // have failed.
    const facts = await finishing.finally(guardAgainstUnload());
    if (media.size === 0)
      return this.set({ recordingStatus: 'idle', error: 'Failed to save recording: nothing was recorded.' });
    const fileName = buildScreenRecordingFileName(new Date(), media.type);
    await this.createSave({ ...facts, fileName, mimeType: media.type, hasFilledRoom }, () => media).run();
  }

  private endNativeTake() {
    // The first call finishes the take and keeps the promise. Later calls for the same recording
    // get the same record, so the take is not finished twice.
    this.native ??= { facts: this.take?.finish(), isHandled: false };
    this.take = null;
    return this.native;
  }

  private async finalizeNativeRecording(result: NativeRecordingResult): Promise<void> {
    const { backgroundSaveStatus, pageId, fileUri, duration } = result;
    const mimeType = result.mimeType || 'video/mp4';
    // A different file after a handled one is a new recording. If Stop delivered `a.mp4`, an event
    // for `a.mp4` is dropped below, while one for `b.mp4` starts a fresh record.
    if (this.native?.isHandled && this.native.fileUri !== fileUri) this.native = null;
    const native = this.endNativeTake();
    // A repeated report has to leave before `cleanup`, which would set `stopping` with no save
    // left to end it.
    if (native.isHandled) return;
    this.cleanup('stopping');
    this.set({ error: null });
    // The shell uploads by itself, and reports again when it has finished.
    if (backgroundSaveStatus === 'saving') return;
    // Marked before the first await, so a second report that arrives while the facts are pending
    // is dropped.
    Object.assign(native, { isHandled: true, fileUri });
    if (backgroundSaveStatus === 'success' && pageId) {
      return this.set({
        recordingStatus: 'idle',
        lastSavedRecording: { url: result.signedUrl, filename: result.fileName, pageId },
      });
    }
    const fileName = result.fileName || buildScreenRecordingFileName(new Date(), 'mp4');
    // The shell's duration replaces the clock's when it is a finite number: "12.5" becomes 12.5,
    // while undefined gives NaN and the clock's value stays.
    const facts = { ...(await native.facts), ...(Number.isFinite(Number(duration)) && { duration: Number(duration) }) };
    const save = this.createSave({ ...facts, fileName, mimeType }, () => readNativeRecordingFile(result));
    retryNativeSave(save, (error) => this.get().save === save && this.set({ error }));
    await save.run();
  }

  private createSave(
    facts: Omit<RecordingDetails, 'mode' | 'filePath'>,
    readMedia: () => Blob | Promise<Blob>,
  ): RecordingSave {
    const filePath = `${this.userId}/screen-recordings/${facts.fileName}`;
    const { recordingOptions } = this.get();
    const save = new RecordingSave(this.userId, { ...facts, mode: 'screen', filePath, recordingOptions }, readMedia);
    save.store.subscribe((progress) => {
      // A detached save may go on reporting, but it must not change the status of the next
      // recording.
      if (this.get().save !== save) return;
      if (progress.phase === 'saved')
        this.set({ recordingStatus: 'idle', error: null, save: null, lastSavedRecording: progress.saved });
      else if (progress.phase === 'failed')
        this.set({ recordingStatus: 'idle', error: `Failed to save recording: ${progress.message}` });
      else this.set({ recordingStatus: 'stopping', error: null });
    });
    this.detachSave();
    this.set({ save });
    // The save has to be in the store first, since `detachSave` works on the stored one. With the
    // recorder off screen it is handed over at once.
    if (!this.isShown) this.detachSave();
    return save;
  }

  /** Hands a recording without a page to the frame, which frees the recorder for the next one. */
  private detachSave(): void {
    const { save, recordingStatus } = this.get();
    if (!save) return;
    save.detach();
    // Only `stopping` becomes `idle`. When a new recording has just started, its `preparing`
    // status must stay.
    this.set({ save: null, ...(recordingStatus === 'stopping' && { recordingStatus: 'idle' }) });
  }
}
