/*
 * Builds one of the benchmark pages with Vite into a temporary folder and serves that folder over
 * HTTP on this machine. A call returns once the server listens, with the address to open and a
 * `close` that the caller has to call to stop the server and delete the folder.
 */
import { createReadStream } from 'node:fs';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join, normalize } from 'node:path';
import react from '@vitejs/plugin-react';
import { build } from 'vite';

/**
 * An extension that is not listed here is sent as application/octet-stream.
 */
const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.woff2': 'font/woff2',
};

export interface ServedPages {
  address: string;
  close(): Promise<void>;
}

export const serveEditorPage = (root?: string): Promise<ServedPages> => servePage('editor', root);

/** Builds a page of this folder as it would ship, and serves it on a free port. */
export async function servePage(name: 'editor' | 'table', root = process.cwd()): Promise<ServedPages> {
  // Each call gets a folder of its own, so two pages served at once do not empty each other's
  // output.
  const folder = await mkdtemp(join(tmpdir(), `${name}-page-`));
  await build({
    root: join(root, 'bench/pages'),
    configFile: false,
    logLevel: 'error',
    plugins: [react()],
    publicDir: false,
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: 'es2023',
      rolldownOptions: { input: join(root, `bench/pages/${name}.html`) },
    },
  });
  const server = createServer(async (request, response) => {
    // Only the path counts, so `/?rows=10000` finds the same file as `/`. The base is there
    // because a request holds a relative URL.
    const { pathname } = new URL(request.url ?? '/', 'http://localhost');
    const file = join(folder, normalize(pathname === '/' ? `/${name}.html` : pathname));
    // A failed `stat` becomes null, so a path without a file ends in a 404 and not in an unhandled
    // rejection.
    const found = await stat(file).catch(() => null);
    if (!found?.isFile()) {
      response.writeHead(404).end();
      return;
    }
    const type = extname(file);
    // The HTML keeps its name from build to build and has to be asked for again. Vite puts a hash
    // in the names of built assets, so those can stay cached.
    response.writeHead(200, {
      'content-type': TYPES[type] ?? 'application/octet-stream',
      'cache-control': type === '.html' ? 'no-cache' : 'max-age=31536000, immutable',
    });
    createReadStream(file).pipe(response);
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    address: `http://127.0.0.1:${port}`,
    close: async () => {
      // The callback comes when the last connection has ended, so no response is still reading
      // from the folder when it goes.
      await new Promise((resolve) => server.close(resolve));
      await rm(folder, { recursive: true, force: true });
    },
  };
}
