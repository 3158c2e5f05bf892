import { apiFetch } from '../../core/backend/apiRequest';
import { watchSilence } from '../../core/backend/silence';
import { normalizeProvider } from '../../shared/aiProviders';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { ChatHistoryEntry } from './chatRecords';

export type Prompt = string | { text: string; images: { type: 'image'; data: string }[] };

export interface StreamOptions {
  isImageGeneration?: boolean;
  selectedMindraIds?: string[];
  messages?: ChatHistoryEntry[] | Promise<ChatHistoryEntry[]>;
}

interface AiStreamRequest extends StreamOptions {
  messages?: ChatHistoryEntry[];
  prompt: Prompt;
  model: string;
  provider: string;
}

export interface StreamCallbacks {
  onMessage?: (piece: string) => void;
  onError?: (error: unknown) => void;
  onComplete?: () => void;
}

export class StreamError extends Error {
  override name = 'StreamError';

  constructor(
    message: string,
    readonly status: unknown,
    /** What the server said. */
    readonly responseData: unknown,
  ) {
    super(message);
  }
}

/** The user has not given a key for the provider yet. */
export const isMissingKey = (error: unknown): boolean =>
  error instanceof StreamError && asRecord(error.responseData).code === 'missing_credential';

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function messageOf(body: unknown): string | null {
  const { error, message } = asRecord(body);
  return nonEmptyText(asRecord(error).message) ?? nonEmptyText(error) ?? nonEmptyText(message);
}

async function errorOfReply(reply: Response): Promise<StreamError> {
  const text = await reply.text().catch(() => '');
  const body = parseJson(text);
  const message = messageOf(body) ?? (text || reply.statusText || `HTTP error ${reply.status}`);
  return new StreamError(message, reply.status, body ?? (text || null));
}

const LOST = 'The connection was lost before the answer was complete. Please ask again.';

/** The payloads of the data lines of every complete frame. */
async function* readPayloads(body: ReadableStream<Uint8Array>, onPiece: () => void): AsyncGenerator<string> {
  const reader = body.getReader();
  const read = () =>
    reader.read().catch((cause: unknown) => {
      throw new Error(LOST, { cause });
    });
  const decoder = new TextDecoder();
  // An image is one frame of megabytes: only new text is searched for its end, and the parts are joined once.
  let unfinished: string[] = [];
  try {
    for (let piece = await read(); !piece.done; piece = await read()) {
      onPiece();
      const text = decoder.decode(piece.value, { stream: true });
      if (!text) continue;
      const endsFrame = text.includes('\n\n') || (text.startsWith('\n') && unfinished.at(-1)?.endsWith('\n'));
      unfinished.push(text);
      if (!endsFrame) continue;
      const frames = unfinished.join('').split('\n\n');
      unfinished = frames.splice(-1);
      for (const line of frames.flatMap((frame) => frame.split('\n'))) {
        if (line.trimStart().startsWith('data:')) yield line.trimStart().slice('data:'.length).trim();
      }
    }
  } finally {
    // Rejects only when reading has failed already, which is reported by itself.
    reader.cancel().catch(() => {});
  }
}

/** The text that a payload carries, if any; throws for an error frame. */
function textOfPayload(payload: string): string | null {
  const parsed = parseJson(payload);
  if (parsed === undefined) return payload;
  const frame = asRecord(parsed);
  if (frame.error || (frame.message && frame.status)) {
    const message = messageOf(frame) ?? 'Streaming error';
    throw new StreamError(message, frame.status, { ...frame, error: { ...asRecord(frame.error), message } });
  }
  return nonEmptyText(frame.text) ?? nonEmptyText(frame.content);
}

/** Asks a model and reports its answer piece by piece. Never throws; after `abort` no callback fires. */
export function streamAiResponse(
  providerName: string,
  prompt: Prompt,
  model: string,
  { onMessage, onError, onComplete }: StreamCallbacks,
  { isImageGeneration = false, selectedMindraIds, messages }: StreamOptions = {},
): { abort: () => void } {
  const controller = new AbortController();
  const { signal } = controller;
  const lost = new AbortController();
  // The server sends a sign of life every 15 seconds, however long the model thinks.
  const silence = watchSilence(() => lost.abort(new Error(LOST)));

  const read = async () => {
    const provider = normalizeProvider(providerName) || providerName;
    const history = await messages;
    const body: AiStreamRequest = {
      prompt,
      model,
      provider,
      isImageGeneration,
      selectedMindraIds,
      messages: history?.length ? history : undefined,
    };
    silence.heard(JSON.stringify(body).length);
    const reply = await apiFetch(`/v1/ai/${provider}/stream`, {
      method: 'POST',
      body,
      signal: AbortSignal.any([signal, lost.signal]),
      isSessionOptional: true,
    });
    if (!reply.ok) throw await errorOfReply(reply);
    let isComplete = false;
    for await (const payload of reply.body ? readPayloads(reply.body, silence.heard) : []) {
      if (signal.aborted) return;
      if (payload !== '[DONE]') {
        const text = textOfPayload(payload);
        if (text) onMessage?.(text);
      } else if (!isComplete) {
        isComplete = true;
        onComplete?.();
      }
    }
    if (!isComplete && !signal.aborted) onComplete?.();
  };

  read()
    .catch((error: unknown) => {
      if (signal.aborted) return;
      // Having no key yet is no fault, and the screen says what to do about it.
      if (!isMissingKey(error)) logger.error('Streaming error:', error);
      onError?.(error);
    })
    .finally(silence.stop);
  return { abort: () => controller.abort() };
}
