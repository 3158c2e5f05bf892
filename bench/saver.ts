// Saves a page again and again until it gets a message, and tells how long each save took. In a process of its own,
// because the collector stops the one that made the archive for longer than a save takes.
import { setTimeout as sleep } from 'node:timers/promises';

const [address = '', accessToken] = process.argv.slice(2);
const headers = { Authorization: `Bearer ${accessToken}`, 'Content-Type': 'application/json' };

async function save(title: string): Promise<number> {
  const start = performance.now();
  const reply = await fetch(address, { method: 'PUT', headers, body: JSON.stringify({ title }) });
  const saved = await reply.text();
  if (!reply.ok) throw new Error(`The page was not saved: ${reply.status} ${saved}`);
  return performance.now() - start;
}

let isRunning = true;
process.once('message', () => {
  isRunning = false;
});
// The first request of a process loads what it needs.
await save('Meanwhile');
for (let count = 0; isRunning; count += 1) {
  process.send?.(await save(`Meanwhile ${count}`));
  await sleep(100);
}
process.disconnect();
