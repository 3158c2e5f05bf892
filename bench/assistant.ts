/*
 * Measures the assistant against mock providers in two ways: how much later the first piece of an
 * answer arrives through the server than directly, and how fast typing shows while a long answer
 * streams into a long chat. Both parts share one server, one signed-up user and one set of mock
 * replies, and the user's credential must be stored before either runs. Key times are gathered in
 * the page and read once the answer has ended.
 */
import { type MockProviders, startMockProviders } from '../server/api/ai/testing';
import { startTestServer, TEST_PASSWORD, type TestServer, type TestUser } from '../server/testing';
import { launchUnthrottled } from './browser';
import { type Figure, median } from './measure';

const MESSAGES = 200;
const ANSWER_LENGTH = 20_000;
const SECTION = `## A heading

Some **bold** words, \`code\` and a [link](https://example.com) in a paragraph that is long enough to wrap.

- One item
- Another item

\`\`\`js
const sum = 1 + 2;
\`\`\`

`;

/**
 * The clock starts before the request is sent, so connecting counts too. Reading goes on to the
 * end of the stream after the match, which lets the answer finish before the next run; if no chunk
 * contains the text, the result is NaN.
 */
async function timeToFirstPiece(send: () => Promise<Response>): Promise<number> {
  const start = performance.now();
  const reader = (await send()).body?.getReader();
  let time = Number.NaN;
  for (let read = await reader?.read(); read?.value; read = await reader?.read()) {
    if (Number.isNaN(time) && Buffer.from(read.value).includes('Pong')) time = performance.now() - start;
  }
  return time;
}

/** The first piece through the server, beside the same piece straight from the provider. */
async function addedDelay(user: TestUser, providers: MockProviders): Promise<Figure> {
  providers.mock.onMessage('Ping', { content: 'Pong' });
  const direct = JSON.stringify({ model: 'gpt-4o', stream: true, messages: [{ role: 'user', content: 'Ping' }] });
  const added: number[] = [];
  for (let run = 0; run < 21; run += 1) {
    const alone = await timeToFirstPiece(() =>
      fetch(`${providers.url}/v1/chat/completions`, { method: 'POST', body: direct }),
    );
    const relayed = await timeToFirstPiece(() =>
      user.api('/v1/ai/openai/stream', { method: 'POST', body: { prompt: 'Ping', model: 'gpt-4o' } }),
    );
    // Each relayed run is set against the direct run just before it. If the direct piece takes 12
    // ms and the relayed one 20, this run adds 8.
    added.push(relayed - alone);
  }
  return {
    name: 'answer: delay that the server adds to the first piece',
    value: median(added),
    unit: 'ms',
    budget: 30,
  };
}

/** Counts from the key's own time stamp, so that the wait behind the rendering of a piece is included. */
function watchKeysFromPress(): void {
  window.keyTimes = [];
  // The event's time stamp and performance.now() count from the same origin, so their difference
  // also holds the time that the event waited for a busy main thread.
  window.addEventListener('keydown', ({ timeStamp }) =>
    requestAnimationFrame(() => {
      // A message posted from the frame callback is handled as a task of its own, after the
      // callback has returned, so the rendering work of that frame is counted as well.
      const channel = new MessageChannel();
      channel.port1.onmessage = () => window.keyTimes.push(performance.now() - timeStamp);
      channel.port2.postMessage(null);
    }),
  );
}

async function typingWhileStreaming(server: TestServer, user: TestUser, providers: MockProviders): Promise<Figure> {
  // Rounding up makes the answer at least 20,000 characters long, which in chunks of 25 is at
  // least 800 pieces.
  const content = SECTION.repeat(Math.ceil(ANSWER_LENGTH / SECTION.length));
  providers.mock.onMessage(/^Go on$/, { content }, { chunkSize: 25, latency: 10 });
  // Even positions are questions and odd ones answers, so the 200 messages end with an answer at
  // position 199 and the next one sent is a question again.
  const messages = Array.from({ length: MESSAGES }, (_, at) =>
    at % 2 === 0
      ? { id: `${at}`, sender: 'user', text: `Question ${at}` }
      : { id: `${at}`, sender: 'ai', text: SECTION.repeat(3) },
  );
  await user.client.from('chat_sessions').insert({ session_id: 'long', title: 'Long', messages });
  const settings = { selectedLLM: 'openai', defaultModel: 'gpt-4o' };
  await user.client.from('user_settings').insert({ user_id: user.id, settings });

  const browser = await launchUnthrottled();
  try {
    const page = await browser.newPage({ baseURL: server.address });
    await page.goto('/login');
    await page.getByLabel('Email').fill(user.email);
    await page.getByLabel('Password').fill(TEST_PASSWORD);
    await page.keyboard.press('Enter');
    await page.waitForURL('**/dashboard');
    await page.goto('/ai-chat?session=long');
    await page
      .locator('article')
      .nth(MESSAGES - 1)
      .waitFor();
    await page.locator('textarea').fill('Go on');
    await page.keyboard.press('Enter');
    // Positions count from zero: the new question is article 200 and its answer 201. A heading in
    // it proves that the answer has begun to show before any key is timed.
    await page
      .locator('article')
      .nth(MESSAGES + 1)
      .locator('h2')
      .first()
      .waitFor();
    await page.evaluate(watchKeysFromPress);
    // The log is marked busy while the answer arrives. The mark is checked between phrases, so the
    // last phrase may run a little past the end of the stream.
    while (await page.evaluate(() => document.querySelector('[role="log"][aria-busy="true"]') !== null)) {
      await page.keyboard.type('next words ', { delay: 70 });
    }
    // Without a comparing function, sort would order the numbers as text and put 10 before 9,
    // which would spoil the percentile.
    const times = (await page.evaluate(() => window.keyTimes)).sort((a, b) => a - b);
    console.log(
      `${times.length} keys while streaming; 90th percentile ${times[Math.floor(times.length * 0.9)]?.toFixed(1)} ms`,
    );
    return {
      name: `chat of ${MESSAGES} messages: key to paint while an answer streams`,
      value: median(times),
      unit: 'ms',
      budget: 16,
    };
  } finally {
    await browser.close();
  }
}

export async function benchAssistant(): Promise<Figure[]> {
  const providers = await startMockProviders();
  const server = await startTestServer({ settings: providers.settings, clientDir: 'dist/builds/client' });
  try {
    const user = await server.signUp('chatter@example.com');
    await user.send('PUT', '/v1/ai/provider-credentials/openai', { credential: 'bench-key' });
    // The two are awaited in turn, so the long stream cannot slow the measurement of the first
    // piece.
    return [await addedDelay(user, providers), await typingWhileStreaming(server, user, providers)];
  } finally {
    await server.close();
    await providers.close();
  }
}
