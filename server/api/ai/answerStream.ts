import { Hono } from 'hono';
import { streamSSE } from 'hono/streaming';
import { z } from 'zod';
import type { ServerContext } from '../../context';
import { onceClosed } from '../../http/closing';
import { type ApiEnv, ApiFailure } from '../frame';
import { parseBody } from '../parseBody';
import { mindraInstructions } from './mindraContext';
import { streamAnswer } from './models';

/** Keeps proxies from closing the connection while a model is thinking. */
const KEEP_ALIVE_MS = 15_000;

// Only data URLs: the provider packages would download any other address from inside the server's network.
const image = z.object({ data: z.string().regex(/^data:image\/[\w.+-]+;base64,/, 'expected an image data URL') });

const streamRequest = z.object({
  prompt: z.union([z.string(), z.object({ text: z.string().default(''), images: z.array(image).default([]) })]),
  model: z.string().optional(),
  isImageGeneration: z.boolean().default(false),
  selectedMindraIds: z.array(z.string()).max(20).default([]),
  messages: z
    .array(z.object({ role: z.enum(['user', 'assistant']), content: z.string().min(1).max(4000) }))
    .max(20)
    .default([]),
});

export function answerStream(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.post('/v1/ai/:provider/stream', async (c) => {
    const caller = c.get('caller');
    const { prompt, model, isImageGeneration, selectedMindraIds, messages } = await parseBody(c, streamRequest);
    const { text, images } = typeof prompt === 'string' ? { text: prompt, images: [] } : prompt;
    if (!text.trim() && images.length === 0) {
      throw new ApiFailure(400, 'Type a message for this model to answer.', 'empty_prompt');
    }
    const instructions = await mindraInstructions(context, caller, selectedMindraIds, text);

    c.header('X-Accel-Buffering', 'no');
    return streamSSE(c, async (stream) => {
      const clientGone = new AbortController();
      stream.onAbort(() => clientGone.abort());
      onceClosed(c, () => stream.abort());
      const keepAlive = setInterval(() => void stream.write(': waiting\n\n'), KEEP_ALIVE_MS);
      const send = (frame: object) => stream.writeSSE({ data: JSON.stringify(frame) });
      try {
        const answer = streamAnswer(context, caller, {
          provider: c.req.param('provider'),
          model,
          instructions,
          history: messages,
          prompt: text,
          images: images.map(({ data }) => data),
          isImageGeneration,
          purpose: isImageGeneration ? 'image' : 'chat',
          signal: AbortSignal.any([clientGone.signal, c.req.raw.signal]),
        });
        for await (const piece of answer) await send({ text: piece });
        await stream.writeSSE({ data: '[DONE]' });
      } catch (error) {
        if (!(error instanceof ApiFailure)) context.log.error('An answer stream failed', error);
        const { message, status, code } =
          error instanceof ApiFailure ? error : new ApiFailure(500, 'Something went wrong on the server.');
        await send({ error: message, status, code });
      } finally {
        clearInterval(keepAlive);
      }
    });
  });

  return api;
}
