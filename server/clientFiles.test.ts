import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Hono } from 'hono';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { clientFiles } from './clientFiles';

let folder: string;
let client: Hono;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'workspace-client-'));
  await mkdir(join(folder, 'client/assets'), { recursive: true });
  await writeFile(join(folder, 'secret.txt'), 'secret');
  await writeFile(join(folder, 'client/index.html'), '<!doctype html><script>start()</script>');
  await writeFile(join(folder, 'client/assets/main-1a2b.js'), 'console.log("hello");'.repeat(100));
  await writeFile(join(folder, 'client/manifest.json'), '{}');
  client = await clientFiles(join(folder, 'client'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

const PAGE = { Accept: 'text/html,*/*' };

test.each<[string, Record<string, string>, number, string | null, string | null]>([
  ['/', PAGE, 200, 'text/html; charset=utf-8', 'no-cache'],
  ['/login?code=1', PAGE, 200, 'text/html; charset=utf-8', 'no-cache'],
  ['/files/editor/notes.v2', PAGE, 200, 'text/html; charset=utf-8', 'no-cache'],
  ['/manifest.json', {}, 200, 'application/json', 'no-cache'],
  ['/assets/main-1a2b.js', {}, 200, 'text/javascript; charset=utf-8', 'public, max-age=31536000, immutable'],
  ['/assets/main-old.js', {}, 404, null, null],
  ['/assets/main-old.js', PAGE, 404, null, null],
  ['/..%2fsecret.txt', {}, 404, null, null],
])('%s', async (path, headers, status, type, cache) => {
  const reply = await client.request(path, { headers });
  expect(reply.status).toBe(status);
  if (status === 200)
    expect([reply.headers.get('Content-Type'), reply.headers.get('Cache-Control')]).toEqual([type, cache]);
});

test('scripts travel compressed, and the page allows its own inline script only', async () => {
  const script = await client.request('/assets/main-1a2b.js', { headers: { 'Accept-Encoding': 'gzip, br' } });
  expect(script.headers.get('Content-Encoding')).toBe('br');
  expect((await script.arrayBuffer()).byteLength).toBeLessThan(100);
  const rules = (await client.request('/')).headers.get('Content-Security-Policy');
  expect(rules).toMatch(/script-src 'self' 'wasm-unsafe-eval' 'sha256-[\w+/=]+';/);
});
