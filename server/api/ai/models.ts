// The one way to a model: chat, page operations, Mindra drafts, quick tasks and transcription all come through here.
import type { GeneratedFile, ModelMessage } from 'ai';
import { z } from 'zod';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { storableText } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';
import { readUserSettings } from '../capture/storedSettings';
import { ApiFailure } from '../frame';
import { connect, providerWithKey } from './connections';
import { failureOfReply, interrupted, toProviderFailure } from './providerFailures';
import { MODEL_PROVIDERS, type ProviderId, parseProvider } from './providers';
import { callProvider, type Outcome, startLogEntry, type Usage } from './requestLog';

export { hasCredential } from './connections';

export interface ModelRequest {
  /** Left out, the user's default provider and model are used. */
  provider?: string | undefined;
  model?: string | undefined;
  /** Follows the base prompt in the system prompt. */
  instructions?: string | undefined;
  history?: readonly { role: 'user' | 'assistant'; content: string }[] | undefined;
  prompt: string;
  /** Data URLs. */
  images?: readonly string[] | undefined;
  /** Asks an image model for an image, which arrives as one piece of Markdown. */
  isImageGeneration?: boolean | undefined;
  /** Left out, the user's setting is used. */
  temperature?: number | undefined;
  /** Names the call in the diagnostics. */
  purpose: string;
  signal?: AbortSignal | undefined;
}

/** That of the operators is for the mail add-in alone (`composePrompt`). */
const BASE_PROMPT =
  "You are the assistant in TalvoMindra, a personal knowledge workspace. Be accurate and concise, and answer in the user's language.";
const DEFAULT_TEMPERATURE = 0.7;
const AUTOMATIC_MODEL = MODEL_PROVIDERS.openrouter.defaultModel;
/** Reasoning and image models can be silent for minutes before their first piece. */
const SILENCE_LIMIT_MS = 5 * 60_000;
/** Some providers put the model id into the request's path. */
const MODEL_ID = /^(?!.*\.\.)[\w~][\w.:@+~/-]{0,199}$/;

// The package would print a warning for each setting that a model ignores.
Object.assign(globalThis, { AI_SDK_LOG_WARNINGS: false });

interface Target {
  provider: ProviderId;
  model: string;
  system: string;
  temperature: number;
}

/** Completes a request with the user's settings. */
async function resolveTarget(context: ServerContext, caller: Caller, request: ModelRequest): Promise<Target> {
  const settings = await context.database.asUser(caller, readUserSettings);
  const chosen = parseProvider(request.provider || (nonEmptyText(settings.selectedLLM) ?? 'openrouter'));
  const chosenModel = request.model || (request.provider ? null : nonEmptyText(settings.defaultModel));
  // A new account starts with the automatic choice, whichever provider its first key is for.
  const isAutomatic = chosen === 'openrouter' && (!chosenModel || chosenModel === AUTOMATIC_MODEL);
  const provider = isAutomatic ? await providerWithKey(context, caller, chosen) : chosen;
  const { defaultModel, images } = MODEL_PROVIDERS[provider];
  const asked = (provider === chosen && chosenModel) || defaultModel;
  if (!MODEL_ID.test(asked)) throw new ApiFailure(400, 'This is not a valid model name.', 'invalid_model');
  const storedTemperature = z.number().min(0).max(1).catch(DEFAULT_TEMPERATURE).parse(settings.temperature);
  return {
    provider,
    // Titles and page operations also ask for text while an image model is selected.
    model: !request.isImageGeneration && images?.ids.test(asked) ? defaultModel : asked,
    system: [BASE_PROMPT, request.instructions].filter(Boolean).join('\n\n'),
    temperature: request.temperature ?? storedTemperature,
  };
}

function toMessages({ images = [], ...request }: ModelRequest): ModelMessage[] {
  // A text that was cut to a length can end in half an emoji, for which providers refuse the whole request.
  const prompt = storableText(request.prompt);
  const history = (request.history ?? []).map(({ role, content }) => ({ role, content: storableText(content) }));
  const parts = [
    ...(prompt ? [{ type: 'text' as const, text: prompt }] : []),
    ...images.map((image) => ({ type: 'image' as const, image })),
  ];
  // The history is a window, and some providers refuse a conversation that begins with an answer.
  const start = history.findIndex(({ role }) => role === 'user');
  return [...(start < 0 ? [] : history.slice(start)), { role: 'user', content: images.length > 0 ? parts : prompt }];
}

function optionsFor({ provider, system, temperature }: Target, wantsImage: boolean) {
  if (provider === 'openai-codex') return { providerOptions: { openai: { store: false, instructions: system } } };
  const imageOptions = {
    google: { responseModalities: ['TEXT', 'IMAGE'] },
    openrouter: { modalities: ['image', 'text'] },
  };
  return { system, temperature, providerOptions: { openai: { store: false }, ...(wantsImage && imageOptions) } };
}

const imageMarkdown = ({ mediaType, base64 }: GeneratedFile) =>
  `\n\n![Generated image](data:${mediaType};base64,${base64})\n\n`;

/**
 * The answer, piece by piece. Throws an `ApiFailure` when the provider refuses or the answer breaks off, and ends
 * quietly when the signal aborts.
 */
export async function* streamAnswer(
  context: ServerContext,
  caller: Caller,
  request: ModelRequest,
): AsyncGenerator<string> {
  const target = await resolveTarget(context, caller, request);
  const { provider, model } = target;
  const { name, images, languageModel } = MODEL_PROVIDERS[provider];
  const connection = await connect(context, caller, provider);
  const { generateImage, streamText } = await import('ai');

  const log = startLogEntry(context, caller, { provider, model, purpose: request.purpose });
  const stop = new AbortController();
  const silence = setTimeout(() => stop.abort(), SILENCE_LIMIT_MS);
  const abortSignal = AbortSignal.any([stop.signal, ...(request.signal ? [request.signal] : [])]);
  let outcome: Outcome = 'canceled';
  let usage: Usage | undefined;
  try {
    if (images?.ids.test(model)) {
      const imageModel = await images.model(connection, model);
      const { image } = await generateImage({ model: imageModel, prompt: request.prompt, abortSignal, maxRetries: 0 });
      yield imageMarkdown(image);
    } else {
      const { fullStream } = streamText({
        model: await languageModel(connection, model),
        messages: toMessages(request),
        // Clients also count models that only read images as image models.
        ...optionsFor(target, Boolean(request.isImageGeneration) && /image/i.test(model)),
        abortSignal,
        maxRetries: 0,
        // Errors are read from the stream. The default handler would print them with the whole request.
        onError: () => {},
      });
      for await (const part of fullStream) {
        silence.refresh();
        if (part.type === 'text-delta' && part.text) yield part.text;
        if (part.type === 'file' && part.file.mediaType.startsWith('image/')) yield imageMarkdown(part.file);
        if (part.type === 'error') throw part.error;
        if (part.type !== 'finish-step') continue;
        if (part.finishReason === 'content-filter') {
          throw new ApiFailure(502, `${name} declined to answer this request.`, 'declined');
        }
        // A stream that merely stops has no reason of the provider's, and only some packages report that as an error.
        const isCut = part.finishReason === 'error' || (part.finishReason === 'other' && !part.rawFinishReason);
        const { cost } = asRecord(part.providerMetadata?.openrouter?.usage);
        const costUsd = typeof cost === 'number' ? cost : undefined;
        if (!isCut)
          usage = { promptTokens: part.usage.inputTokens, completionTokens: part.usage.outputTokens, costUsd };
      }
      if (!usage) throw interrupted(provider);
    }
    outcome = 'success';
  } catch (error) {
    if (request.signal?.aborted) return;
    outcome = toProviderFailure(provider, connection, error);
    throw outcome;
  } finally {
    clearTimeout(silence);
    stop.abort();
    await log(outcome, usage);
  }
}

/** The whole answer as text. */
export async function generateText(context: ServerContext, caller: Caller, request: ModelRequest): Promise<string> {
  let answer = '';
  for await (const piece of streamAnswer(context, caller, request)) answer += piece;
  if (request.signal?.aborted) throw new ApiFailure(408, 'The request was canceled.', 'canceled');
  return answer.trim();
}

/**
 * An answer that matches a schema. The schema travels in the instructions and the answer is checked here, because
 * many models and local servers have no structured output mode.
 */
export async function generateStructured<Answer>(
  context: ServerContext,
  caller: Caller,
  { schema, ...request }: ModelRequest & { schema: z.ZodType<Answer> },
): Promise<Answer> {
  const shape = JSON.stringify(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }));
  const text = await generateText(context, caller, {
    temperature: 0.2,
    ...request,
    instructions: `${request.instructions ?? ''}\n\nAnswer with one JSON object that matches this JSON Schema, and nothing else:\n${shape}`,
  });
  try {
    return schema.parse(JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)));
  } catch {
    throw new ApiFailure(502, 'The model gave an answer that could not be read. Try again.', 'unreadable_answer');
  }
}

const TRANSCRIPTION_MODELS = { openai: 'whisper-1', groq: 'whisper-large-v3-turbo' } as const;

export interface TranscriptionRequest {
  provider: keyof typeof TRANSCRIPTION_MODELS;
  /** At most 25 MB, which is what both providers take. */
  audio: Uint8Array;
  mimeType: string;
  /** Providers read the format from its extension. */
  fileName: string;
  signal?: AbortSignal | undefined;
}

/** What is said in a recording; empty for silence. */
export function transcribe(
  context: ServerContext,
  caller: Caller,
  { provider, audio, mimeType, fileName, signal }: TranscriptionRequest,
): Promise<string> {
  const model = TRANSCRIPTION_MODELS[provider];
  const call = { provider, model, purpose: 'transcription', signal, timeoutMs: SILENCE_LIMIT_MS };
  // Sent by hand: the package guesses the format from the bytes, and reports silence as an error.
  return callProvider(context, caller, call, async (connection, signal) => {
    const body = new FormData();
    body.set('model', model);
    body.set('file', new Blob([new Uint8Array(audio)], { type: mimeType }), fileName);
    const headers = { Authorization: `Bearer ${connection.apiKey}` };
    const reply = await connection.fetch(`${connection.baseURL}/audio/transcriptions`, {
      method: 'POST',
      headers,
      body,
      signal,
    });
    if (!reply.ok) throw await failureOfReply(provider, connection, reply);
    return z
      .object({ text: z.string() })
      .parse(await reply.json())
      .text.trim();
  });
}
