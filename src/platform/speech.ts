import { insecureAddressReason } from './secureContext';

interface SpeechResultEvent {
  resultIndex: number;
  results: ArrayLike<ArrayLike<{ transcript: string }> & { isFinal: boolean }>;
}

interface SpeechRecognizer {
  continuous: boolean;
  interimResults: boolean;
  lang: string;
  onstart: (() => void) | null;
  onresult: ((event: SpeechResultEvent) => void) | null;
  onerror: ((event: { error: string }) => void) | null;
  onend: (() => void) | null;
  start(): void;
  stop(): void;
}

type SpeechRecognizerType = new () => SpeechRecognizer;

export function getSpeechRecognition(): SpeechRecognizerType | null {
  return Reflect.get(globalThis, 'SpeechRecognition') ?? Reflect.get(globalThis, 'webkitSpeechRecognition') ?? null;
}

export interface SpeechListener {
  onStart?(): void;
  /** The phrases that have just been settled, and the words that may still change. */
  onWords(settled: string, unsettled: string): void;
  onError?(error: string): void;
  /** Recognition ended by itself. */
  onEnd?(): void;
}

/** Recognizes English speech until the returned function is called; throws when the platform refuses to start. */
export function listenToSpeech(listener: SpeechListener): () => void {
  const Recognizer = getSpeechRecognition();
  if (!Recognizer) throw new Error('Speech recognition is not supported in this browser.');
  const recognizer = new Recognizer();
  Object.assign(recognizer, { continuous: true, interimResults: true, lang: 'en-US' });
  recognizer.onstart = () => listener.onStart?.();
  recognizer.onerror = ({ error }) => listener.onError?.(error);
  recognizer.onend = () => listener.onEnd?.();
  recognizer.onresult = ({ results, resultIndex }) => {
    const changed = Array.from(results).slice(resultIndex);
    const words = (isFinal: boolean) =>
      changed.flatMap((result) => (result.isFinal === isFinal ? (result[0]?.transcript ?? []) : [])).join('');
    listener.onWords(words(true), words(false));
  };
  recognizer.start();
  return () => {
    Object.assign(recognizer, { onstart: null, onresult: null, onerror: null, onend: null });
    recognizer.stop();
  };
}

const SPEECH_ERRORS = new Map([
  ['not-allowed', 'Allow microphone access in your browser or device settings, then try again.'],
  ['audio-capture', 'No microphone was found. Connect one, then try again.'],
]);

/** What to tell the user about a recognition error; null when nothing was wrong. */
export function describeSpeechError(error: unknown): string | null {
  if (error === 'no-speech' || error === 'aborted') return null;
  const reason = insecureAddressReason() ?? (typeof error === 'string' && SPEECH_ERRORS.get(error));
  return reason || 'Speech recognition is not available in this browser right now. Type your text instead.';
}
