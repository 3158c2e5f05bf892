/*
 * Serves the endpoint that reads an answer aloud. The request is checked first, then its Markdown
 * is reduced to words, and these go to ElevenLabs through `callProvider`, which supplies the key,
 * the deadline and the log entry. The audio returns as one MP3 body once it has arrived in full.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import { markdownToBlocks } from '../../../src/shared/markdownBlocks';
import type { ServerContext } from '../../context';
import { runBounded } from '../../workers/runBounded';
import type { ApiEnv } from '../frame';
import { parseBody } from '../parseBody';
import { failureOfReply } from './providerFailures';
import { callProvider } from './requestLog';

const voiceSetting = z.number().min(0).max(1).default(0.5);

const speechRequest = z.object({
  text: z.string().min(1).max(40_000),
  // It becomes part of the provider's path.
  voiceId: z.string().regex(/^[\w-]{1,100}$/),
  stability: voiceSetting,
  similarity: voiceSetting,
});

/** An answer's words, without the signs and addresses that Markdown has around them. */
async function spokenText(userId: string, markdown: string): Promise<string> {
  const blocks = await runBounded(userId, 'readMarkdown', markdownToBlocks, markdown);
  // A table gives one line for each row, with commas between the cells as pauses; any other block
  // gives one line from its spans. `[["a", "b"], ["c", "d"]]` becomes "a, b" and "c, d".
  const lines = blocks.flatMap(
    ({ rows, children = [] }) =>
      rows?.map((cells) => cells.join(', ')) ?? children.map((span) => ('text' in span ? span.text : '')).join(''),
  );
  // When no words are left, the Markdown itself is spoken, so the provider is not sent an empty
  // text.
  return lines.filter((line) => line.trim()).join('\n') || markdown;
}

/** Turns text into speech here, so that the user's ElevenLabs key never reaches a browser. */
export function speech(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  api.post('/v1/ai/speech', async (c) => {
    const { text, voiceId, stability, similarity } = await parseBody(c, speechRequest);
    const caller = c.get('caller');
    const spoken = await spokenText(caller.userId, text);
    const provider = 'elevenlabs';
    // The browser's own signal is passed on, so a listener who leaves ends the call, which is then
    // logged as canceled.
    const call = { provider, model: voiceId, purpose: 'speech', signal: c.req.raw.signal, timeoutMs: 120_000 } as const;
    const audio = await callProvider(context, caller, call, async (connection, signal) => {
      const reply = await connection.fetch(`${connection.baseURL}/text-to-speech/${voiceId}`, {
        method: 'POST',
        headers: { 'xi-api-key': connection.apiKey, 'Content-Type': 'application/json' },
        body: JSON.stringify({ text: spoken, voice_settings: { stability, similarity_boost: similarity } }),
        signal,
      });
      if (!reply.ok) throw await failureOfReply(provider, connection, reply);
      // Read inside the callback, so that the deadline covers the audio too and a reply that
      // breaks off is not logged as a success.
      return reply.arrayBuffer();
    });
    return c.body(audio, 200, { 'Content-Type': 'audio/mpeg' });
  });
  return api;
}
