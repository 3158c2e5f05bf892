import { logger } from '../../shared/logger';
import {
  joinTranscript,
  type LiveTranscript,
  NO_TRANSCRIPT,
  startServerTranscript,
  startSpeechTranscript,
  type TranscriptText,
} from '../recordings/liveTranscript';
import type { MediaCapture } from '../recordings/MediaCapture';
import { RecordingClock } from '../recordings/RecordingClock';
import { isAndroidUserAgent, stopTracks } from '../recordings/recorderRules';
import { acquireMicrophone } from './ScreenSources';

/** One screen recording while it runs: its clock and its words. `media` is null when the Android shell records. */
export class ScreenTake {
  private readonly clock: RecordingClock;
  private words: LiveTranscript | null = null;
  private transcript = NO_TRANSCRIPT;
  /** Opened here only for a native recording, whose own sound the page cannot hear. */
  private ownMicrophone: MediaStream | null = null;
  private isFinished = false;

  constructor(
    private readonly userId: string,
    readonly media: MediaCapture | null,
    private readonly report: (change: { recordingTime: number } | { transcript: TranscriptText }) => void,
  ) {
    this.clock = new RecordingClock((recordingTime) => report({ recordingTime }));
    this.clock.run();
  }

  async startLiveTranscript(microphone: MediaStream | null): Promise<void> {
    const onChange = (transcript: TranscriptText) => {
      this.transcript = transcript;
      this.report({ transcript });
    };
    try {
      if (!isAndroidUserAgent()) this.words = startSpeechTranscript({ onChange });
      if (this.words) return;
      const stream = microphone ?? (await acquireMicrophone());
      if (!microphone) this.ownMicrophone = stream;
      if (this.isFinished) stopTracks(this.ownMicrophone);
      else this.words = startServerTranscript(this.userId, stream, onChange);
    } catch (error) {
      logger.warn('[useScreenRecording] Live screen transcription unavailable:', error);
    }
  }

  /** Nothing is transcribed that is not recorded: neither in a pause nor while the microphone is switched off. */
  follow({ isPaused, isMuted }: { isPaused: boolean; isMuted: boolean }): void {
    if (isPaused) {
      this.media?.pause();
      this.clock.pause();
    } else {
      this.media?.resume();
      this.clock.run();
    }
    if (isPaused || isMuted) this.words?.pause();
    else this.words?.resume();
  }

  /** The recorder may need a moment to deliver what it has. The Android shell stops its own by itself. */
  stop(): void {
    if (!this.media) return;
    this.clock.pause();
    this.media.stop();
  }

  /** Stops the clock and the transcript, and gives what the recording's page needs of them. */
  async finish(): Promise<{ duration: number; recordedAt: Date; transcript: string }> {
    this.isFinished = true;
    this.clock.pause();
    const lastWords = this.words?.finish();
    stopTracks(this.ownMicrophone);
    await lastWords;
    return {
      duration: this.clock.seconds,
      recordedAt: this.clock.startedAt,
      transcript: joinTranscript(this.transcript),
    };
  }
}
