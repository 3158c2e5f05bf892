import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, request } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { LLMock } from '@copilotkit/aimock';

export interface ProviderRequest {
  path: string;
  headers: IncomingHttpHeaders;
  body: string;
  /** The sender closed the connection before the reply had ended. */
  wasCanceled: boolean;
}

export interface MockProviders {
  /** Says what the providers answer: `mock.onMessage('Hello', { content: 'Hi' })`. */
  mock: LLMock;
  url: string;
  /** The server's settings that point every provider here. */
  settings: Record<string, string>;
  /** What the providers received, as it was sent. */
  requests: ProviderRequest[];
  /** Paths that the test answers itself, with a status and a JSON body. */
  routes: Map<string, (request: ProviderRequest) => [number, unknown]>;
  close(): Promise<void>;
}

const isContinuationByte = (byte: number) => (byte & 0xc0) === 0x80;

/**
 * All AI providers on the loopback address. A relay in front of the mock records each request, and splits replies in the
 * middle of a multi-byte letter, as a network can.
 */
export async function startMockProviders(): Promise<MockProviders> {
  const mock = await LLMock.create({ host: '127.0.0.1', port: 0, logLevel: 'silent' });
  const requests: ProviderRequest[] = [];
  const routes: MockProviders['routes'] = new Map();

  const relay = createServer(async (incoming, outgoing) => {
    const { method, headers, url: path = '' } = incoming;
    const body = await buffer(incoming);
    const received = { path, headers, body: body.toString(), wasCanceled: false };
    requests.push(received);
    const route = routes.get(path.split('?')[0] ?? '');
    if (route) {
      const [status, reply] = route(received);
      outgoing.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(reply));
      return;
    }
    const upstream = request(mock.url + path, { method, headers }, async (reply) => {
      outgoing.writeHead(reply.statusCode ?? 500, reply.headers);
      try {
        for await (const chunk of reply) {
          const split = Math.max(0, chunk.findIndex(isContinuationByte));
          outgoing.write(chunk.subarray(0, split));
          if (split > 0) await sleep(2);
          outgoing.write(chunk.subarray(split));
        }
        outgoing.end();
      } catch {
        outgoing.destroy();
      }
    });
    upstream.on('error', () => outgoing.destroy()).end(body);
    outgoing.on('close', () => {
      received.wasCanceled = !outgoing.writableEnded;
      if (received.wasCanceled) upstream.destroy();
    });
  });
  await once(relay.listen(0, '127.0.0.1'), 'listening');
  const address = relay.address();
  const url = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;

  return {
    mock,
    url,
    requests,
    routes,
    settings: {
      AI_URL_OPENAI: `${url}/v1`,
      AI_URL_OPENAI_CODEX: `${url}/v1`,
      AI_URL_CLAUDE: `${url}/v1`,
      AI_URL_GEMINI: `${url}/v1beta`,
      AI_URL_MISTRAL: `${url}/v1`,
      AI_URL_GROQ: `${url}/openai/v1`,
      AI_URL_OPENROUTER: `${url}/api/v1`,
      AI_URL_XAI: `${url}/v1`,
      AI_URL_ELEVENLABS: `${url}/v1`,
      CHATGPT_AUTH_URL: url,
    },
    async close() {
      relay.close().closeAllConnections();
      await mock.stop();
    },
  };
}

export const PIXEL_BASE64 =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

/** The text of an answer stream, the error that ended it, and whether it was complete. */
export async function readAnswer(reply: Response) {
  const payloads = [...(await reply.text()).matchAll(/^data: (.*)\n\n/gm)].map(([, payload = '']) => payload);
  const frames: { text?: string; error?: string; code?: string }[] = payloads
    .filter((payload) => payload !== '[DONE]')
    .map((payload) => JSON.parse(payload));
  return {
    text: frames.map(({ text }) => text ?? '').join(''),
    failure: frames.find(({ error }) => error),
    isDone: payloads.at(-1) === '[DONE]',
  };
}
