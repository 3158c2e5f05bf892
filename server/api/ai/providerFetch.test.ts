import { once } from 'node:events';
import { createServer } from 'node:http';
import { expect, it } from 'vitest';
import { providerFetch } from './providerFetch';

it('ends a reply that has no end, and leaves time for other requests meanwhile', async () => {
  const piece = Buffer.alloc(2 ** 20, 'a\n');
  const faulty = createServer((_, reply) => {
    const write = () => {
      while (!reply.destroyed && reply.write(piece));
    };
    reply.on('drain', write);
    write();
  }).listen(0, '127.0.0.1');
  await once(faulty, 'listening');
  const address = faulty.address();
  const port = typeof address === 'object' ? address?.port : null;
  let turns = 0;
  const others = setInterval(() => turns++, 1);
  try {
    const { body } = await providerFetch(`http://127.0.0.1:${port}`);
    const read = async () => {
      for await (const part of body ?? []) expect(part.length).toBeLessThan(10_000);
    };
    await expect(read()).rejects.toThrow('has no end');
    expect(turns).toBeGreaterThan(50);
  } finally {
    clearInterval(others);
    faulty.closeAllConnections();
    faulty.close();
  }
});
