/*
 * Runs a local HTTP server in the provider's place and reads its replies through `providerFetch`:
 * first one with lines of megabytes, then one that goes on for ever. Both tests look at the parts
 * that come out of the body, since that is where lines are joined and cut. Each starts a server of
 * its own and closes it in `finally`, so a failed expectation leaves no open port behind.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { expect, it } from 'vitest';
import { providerFetch } from './providerFetch';

async function startProvider(answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const close = () => {
    // `close` alone waits for open connections, and the endless reply would hold its own open.
    server.closeAllConnections();
    server.close();
  };
  return { url: `http://127.0.0.1:${typeof address === 'object' ? address?.port : null}`, close };
}

it('passes on a long line whole, which its reader would else read again with each chunk', async () => {
  const lines = [`${'a'.repeat(2 ** 21)}\n`, 'short\n', '\n', `${'b'.repeat(2 ** 20)}\n`, 'the end'];
  const provider = await startProvider((_, reply) => void reply.end(lines.join('')));
  try {
    const { body } = await providerFetch(provider.url);
    const parts: string[] = [];
    for await (const part of body ?? []) parts.push(Buffer.from(part).toString());
    expect(parts.join('') === lines.join('')).toBe(true);
    // The start of a line can come with the end of the one before it.
    expect(parts.filter((part) => part.length > 10_000).length).toBeLessThanOrEqual(2);
  } finally {
    provider.close();
  }
});

it('ends a reply that has no end, and leaves time for other requests meanwhile', async () => {
  const piece = Buffer.alloc(2 ** 20, 'a\n');
  const faulty = await startProvider((_, reply) => {
    const write = () => {
      // `write` returns false once the buffer is full; `drain` then starts the loop again, until
      // the reader hangs up.
      while (!reply.destroyed && reply.write(piece));
    };
    reply.on('drain', write);
    write();
  });
  let turns = 0;
  const others = setInterval(() => turns++, 1);
  try {
    const { body } = await providerFetch(faulty.url);
    const read = async () => {
      // Pieces of many short lines have at most 8 × 1024 = 8192 bytes.
      for await (const part of body ?? []) expect(part.length).toBeLessThan(10_000);
    };
    await expect(read()).rejects.toThrow('has no end');
    // The timer ticks only when the reader gives up its turn.
    expect(turns).toBeGreaterThan(50);
  } finally {
    clearInterval(others);
    faulty.close();
  }
});
