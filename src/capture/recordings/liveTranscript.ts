import { getSpeechRecognition, listenToSpeech } from '../../platform/speech';
import { logger } from '../../shared/logger';
import { withTimeout } from '../../shared/withTimeout';
import { getOwnerToken } from './ownerAccess';
import { DEFAULT_AUDIO_TYPE, pickAudioRecorderMimeType } from './recorderRules';
import { transcribeRecordingPreview } from './recordingsService';

export interface TranscriptText {
  settled: string;
  /** Words that may still change. */
  interim: string;
}

export const NO_TRANSCRIPT: TranscriptText = { settled: '', interim: '' };

const tidy = (text: string) => text.replace(/\s+/g, ' ').trim();
export const joinTranscript = ({ settled, interim }: TranscriptText): string => tidy(`${settled} ${interim}`);

/** The words of a running recording. Its failures never stop the recording. */
export interface LiveTranscript {
  pause(): void;
  resume(): void;
  /** Stops listening, and resolves when the last words have been reported. */
  finish(): Promise<void>;
}

const RESTART_MS = 100;

interface SpeechTranscriptOptions {
  onChange(text: TranscriptText): void;
  /** Starts recognition again after the platform has ended it. */
  restarts?: boolean;
  /** Called once, however often recognition starts again. */
  onListening?(): void;
  /** Called at most once. */
  onUnavailable?(error: string): void;
}

/** By the platform's speech recognition; null where there is none. */
export function startSpeechTranscript(options: SpeechTranscriptOptions): LiveTranscript | null {
  if (!getSpeechRecognition()) return null;
  let settled = '';
  let hasFailed = false;
  let hasListened = false;
  let stopSpeech: (() => Promise<void>) | null = null;
  let restart: ReturnType<typeof setTimeout> | undefined;

  function listen(): void {
    if (hasFailed || stopSpeech) return;
    try {
      stopSpeech = listenToSpeech({
        onStart() {
          if (!hasListened) options.onListening?.();
          hasListened = true;
        },
        onWords(phrases, interim) {
          settled = tidy(`${settled} ${phrases}`);
          options.onChange({ settled, interim: tidy(interim) });
        },
        onError(error) {
          if (error === 'no-speech' || hasFailed) return;
          // Errors such as "network" last, so a restart would only fail again.
          hasFailed = true;
          logger.warn('Speech recognition error:', error);
          options.onUnavailable?.(error);
        },
        onEnd() {
          stopSpeech = null;
          if (options.restarts) restart = setTimeout(listen, RESTART_MS);
        },
      });
    } catch (error) {
      logger.warn('Could not start live speech recognition:', error);
    }
  }

  /** Resolves when the last words have been reported. */
  async function stop(): Promise<void> {
    clearTimeout(restart);
    const lastWords = stopSpeech?.();
    stopSpeech = null;
    await lastWords;
  }

  listen();
  return {
    pause: () => void stop(),
    resume: listen,
    finish: stop,
  };
}

const AUDIO_PREVIEW_TIMESLICE_MS = 2000;
const LAST_PREVIEW_WAIT_MS = 10_000;

/** By the server, which is sent all the audio so far, one request at a time. */
export function startServerTranscript(
  userId: string,
  microphone: MediaStream,
  onChange: (text: TranscriptText) => void,
  onUnavailable?: () => void,
): LiveTranscript {
  const recorder = new MediaRecorder(microphone, { mimeType: pickAudioRecorderMimeType() });
  const slices: Blob[] = [];
  let sentSlices = 0;
  let isAvailable = true;
  let inFlight: Promise<void> | null = null;

  async function requestLivePreview(): Promise<void> {
    sentSlices = slices.length;
    try {
      const audio = new Blob(slices, { type: slices[0]?.type || DEFAULT_AUDIO_TYPE });
      const reply = await transcribeRecordingPreview(await getOwnerToken(userId), audio);
      isAvailable = reply.available !== false;
      if (!isAvailable) onUnavailable?.();
      const settled = tidy(reply.transcript || reply.transcription?.text || '');
      if (settled) onChange({ settled, interim: '' });
    } catch (error) {
      logger.warn('Backend live transcription preview failed:', error);
    } finally {
      inFlight = null;
    }
  }

  recorder.ondataavailable = ({ data }) => {
    if (data.size === 0 || !isAvailable) return;
    slices.push(data);
    // Each request carries the whole recording, so the pauses between requests grow with its length.
    const isDue = slices.length >= sentSlices * 1.2 || recorder.state === 'inactive';
    if (isDue) inFlight ??= requestLivePreview();
  };
  const stopped = new Promise((resolve) => recorder.addEventListener('stop', resolve));
  recorder.start(AUDIO_PREVIEW_TIMESLICE_MS);

  return {
    pause: () => recorder.state === 'recording' && recorder.pause(),
    resume: () => recorder.state === 'paused' && recorder.resume(),
    async finish() {
      if (recorder.state !== 'inactive') recorder.stop();
      const lastPreview = stopped.then(() => inFlight);
      await withTimeout(lastPreview, LAST_PREVIEW_WAIT_MS, 'The last live transcript came too late.').catch(
        (error: unknown) => logger.warn(error),
      );
    },
  };
}
