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

/** How long a platform may take to settle the last words. */
const LAST_WORDS_MS = 1500;
/** While a stopped recognizer settles its last words, the next one waits: platforms hear for one at a time. */
let finishing: Promise<void> | null = null;

/**
 * Recognizes English speech until the returned function is called. That resolves when the last words have been reported.
 * Throws when the platform refuses to start.
 */
export function listenToSpeech(listener: SpeechListener): () => Promise<void> {
  const Recognizer = getSpeechRecognition();
  if (!Recognizer) throw new Error('Speech recognition is not supported in this browser.');
  const recognizer = new Recognizer();
  let state: 'waiting' | 'listening' | 'stopped' | 'ended' = 'waiting';
  let unsettled = '';
  let resolveEnded = () => {};
  const ended = new Promise<void>((resolve) => {
    resolveEnded = resolve;
  });
  const end = () => {
    if (state === 'ended') return;
    const endedByItself = state === 'listening';
    state = 'ended';
    // What the platform has never settled was said all the same.
    if (unsettled.trim()) listener.onWords(unsettled, '');
    resolveEnded();
    if (endedByItself) listener.onEnd?.();
  };
  const start = () => {
    if (state !== 'waiting') return;
    recognizer.start();
    state = 'listening';
  };

  Object.assign(recognizer, { continuous: true, interimResults: true, lang: 'en-US' });
  recognizer.onstart = () => listener.onStart?.();
  recognizer.onend = end;
  recognizer.onerror = ({ error }) => {
    if (state === 'listening') listener.onError?.(error);
  };
  recognizer.onresult = ({ results, resultIndex }) => {
    if (state === 'ended') return;
    const changed = Array.from(results).slice(resultIndex);
    const words = (isFinal: boolean) =>
      changed.flatMap((result) => (result.isFinal === isFinal ? (result[0]?.transcript ?? []) : [])).join('');
    unsettled = words(false);
    listener.onWords(words(true), unsettled);
  };
  if (finishing) finishing.then(start).catch((error: unknown) => listener.onError?.(String(error)));
  else start();

  return () => {
    if (state === 'waiting') end();
    if (state !== 'listening') return ended;
    state = 'stopped';
    const timer = setTimeout(end, LAST_WORDS_MS);
    const own = ended.then(() => {
      clearTimeout(timer);
      if (finishing === own) finishing = null;
    });
    finishing = own;
    recognizer.stop();
    return ended;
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
