import { createStore } from 'zustand/vanilla';
import { apiRequest } from '../../core/backend/apiRequest';

export interface Voice {
  voiceId: string;
  stability: number;
  similarity: number;
}

interface Playback {
  messageId: string;
  /** Also while its speech is still being made. */
  isPlaying: boolean;
}

/** The server makes the request, since only it holds the user's key. */
function convertWithElevenLabs(text: string, voice: Voice, signal: AbortSignal): Promise<Blob> {
  return apiRequest<Blob>('/v1/ai/speech', { method: 'POST', body: { text, ...voice }, as: 'blob', signal });
}

/** One player for the whole app, which knows the message that it holds. */
export class TextToSpeechService {
  readonly playback = createStore<Playback | null>(() => null);
  #player: HTMLAudioElement | null = null;
  #conversion = new AbortController();

  /** Pauses or resumes this message, or starts it in place of another. Rejects when it cannot be played. */
  async toggle(messageId: string, text: string, voice: Voice): Promise<void> {
    const current = this.playback.getState();
    const isSame = current?.messageId === messageId;
    if (!isSame) this.stop();
    const { signal } = this.#conversion;
    this.playback.setState({ messageId, isPlaying: !(isSame && current.isPlaying) }, true);
    try {
      if (!isSame) {
        const speech = await convertWithElevenLabs(text, voice, signal);
        if (signal.aborted) return;
        this.#player = new Audio(URL.createObjectURL(speech));
        this.#player.onended = () => this.stop();
      }
      if (this.playback.getState()?.isPlaying) await this.#player?.play();
      else this.#player?.pause();
    } catch (error) {
      // Pausing or stopping rejects a start that was still under way.
      if (signal.aborted || (error instanceof Error && error.name === 'AbortError')) return;
      this.stop();
      throw error;
    }
  }

  stop(): void {
    this.#conversion.abort();
    this.#conversion = new AbortController();
    if (this.#player) {
      this.#player.pause();
      URL.revokeObjectURL(this.#player.src);
      this.#player = null;
    }
    this.playback.setState(null, true);
  }
}

export const textToSpeech = new TextToSpeechService();
