import { createStore } from 'zustand/vanilla';
import { apiRequest } from '../../core/backend/apiRequest';

export interface Voice {
  voiceId: string;
  stability: number;
  similarity: number;
}

interface Playback {
  messageId: string;
  /** A message can be paused while its speech is still being made. */
  isPaused: boolean;
}

/** One player for the whole app, which knows the message that it holds. */
export class TextToSpeechService {
  readonly playback = createStore<Playback | null>(() => null);
  readonly #player = new Audio();
  #conversion = new AbortController();

  constructor() {
    const player = this.#player;
    player.onended = player.onerror = () => this.stop();
    // Media keys and headphones also pause and resume it.
    player.onpause = player.onplay = () => player.src && this.#markPaused(player.paused);
  }

  #markPaused(isPaused: boolean): void {
    this.playback.setState((playback) => playback && { ...playback, isPaused }, true);
  }

  isPausedPlayback(): boolean {
    return this.playback.getState()?.isPaused ?? false;
  }

  /** Loads a message in place of the last one. The server makes the request, since only it holds the user's key. */
  async convertWithElevenLabs(messageId: string, text: string, voice: Voice): Promise<void> {
    this.stop();
    const { signal } = this.#conversion;
    this.playback.setState({ messageId, isPaused: false }, true);
    try {
      const body = { text, ...voice };
      const speech = await apiRequest<Blob>('/v1/ai/speech', { method: 'POST', body, as: 'blob', signal });
      if (!signal.aborted) this.#player.src = URL.createObjectURL(speech);
    } catch (error) {
      if (!signal.aborted) throw error;
    }
  }

  /** Does nothing while the speech is still being made, or when the user has paused it meanwhile. */
  async play(): Promise<void> {
    if (!this.#player.src || this.isPausedPlayback()) return;
    await this.#player.play().catch((error: unknown) => {
      // Pausing or stopping rejects a start that was still under way.
      if (!(error instanceof Error && error.name === 'AbortError')) throw error;
    });
  }

  pause(): void {
    this.#markPaused(true);
    this.#player.pause();
  }

  resume(): Promise<void> {
    this.#markPaused(false);
    return this.play();
  }

  stop(): void {
    this.#conversion.abort();
    this.#conversion = new AbortController();
    this.playback.setState(null, true);
    if (!this.#player.src) return;
    URL.revokeObjectURL(this.#player.src);
    this.#player.removeAttribute('src');
    this.#player.load();
  }
}

export const textToSpeech = new TextToSpeechService();
