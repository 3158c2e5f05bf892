/** Hears what the test says. As in browsers, the last words are settled only after it was told to stop. */
export class FakeRecognizer {
  static all: FakeRecognizer[] = [];
  static install(): void {
    FakeRecognizer.all = [];
    Object.assign(globalThis, { SpeechRecognition: FakeRecognizer });
  }
  static remove(): void {
    Reflect.deleteProperty(globalThis, 'SpeechRecognition');
  }

  onstart: (() => void) | null = null;
  onresult: ((event: object) => void) | null = null;
  onend: (() => void) | null = null;
  isListening = false;
  /** Some platforms end without ever settling the last words. */
  settles = true;
  private words = '';

  start(): void {
    if (FakeRecognizer.all.some(({ isListening }) => isListening)) throw new Error('Another one is listening.');
    FakeRecognizer.all.push(this);
    this.isListening = true;
    this.onstart?.();
  }

  hear(words: string, isFinal = false): void {
    this.words = isFinal ? '' : words;
    this.onresult?.({ resultIndex: 0, results: [Object.assign([{ transcript: words }], { isFinal })] });
  }

  stop(): void {
    setTimeout(() => {
      if (this.words && this.settles) this.hear(this.words, true);
      this.isListening = false;
      this.onend?.();
    }, 300);
  }
}
