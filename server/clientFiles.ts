import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, readFile, realpath } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants, gzip } from 'node:zlib';
import { type Context, Hono } from 'hono';
import { getMimeType } from 'hono/utils/mime';

const COMPRESSIBLE = /^(text\/|application\/(javascript|json|manifest\+json|wasm)|image\/svg)/;
const brotli = promisify(brotliCompress);
const zip = promisify(gzip);

interface ClientFile {
  content: Buffer;
  type: string;
  tag: string;
  /** Compressed by the build, or else once, when first asked for. */
  packed: Map<string, Promise<Buffer>>;
}

const pack = (content: Buffer, encoding: string) =>
  encoding === 'br' ? brotli(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 9 } }) : zip(content);

/** Scripts may come only from this address and the support chat's; what pages embed may come from anywhere. */
function contentRules(page: string, supportChatUrl: string): string {
  const inline = [...page.matchAll(/<script(?![^>]*\bsrc=)[^>]*>([\s\S]*?)<\/script>/g)].map(
    ([, script = '']) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`,
  );
  const widget = URL.canParse(supportChatUrl) ? [new URL(supportChatUrl).origin] : [];
  const scripts = ["'self'", "'wasm-unsafe-eval'", ...widget, ...inline].join(' ');
  return `script-src ${scripts}; worker-src 'self' blob:; object-src 'none'; base-uri 'self'; frame-ancestors 'self'`;
}

/** The built client: its files by name, and its one page for every address of the application. */
export async function clientFiles(link: string | undefined, supportChatUrl = ''): Promise<Hono> {
  const routes = new Hono();
  if (!link || !existsSync(join(link, 'index.html'))) return routes;
  // The name of the newest build leads elsewhere after an update.
  const folder = await realpath(link);
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  // Only files that are listed here can be asked for, so no path can lead out of the folder.
  const paths = new Map(
    entries
      .filter((entry) => entry.isFile() && !/\.(map|br)$/.test(entry.name))
      .map((entry) => join(entry.parentPath, entry.name))
      .map((path) => [encodeURI(`/${relative(folder, path).split(sep).join('/')}`), path]),
  );
  const files = new Map<string, Promise<ClientFile>>();

  const load = async (name: string, path: string): Promise<ClientFile> => {
    const content = await readFile(path);
    const tag = `"${createHash('sha256').update(content).digest('base64url').slice(0, 22)}"`;
    const type = name.endsWith('.webmanifest') ? 'application/manifest+json' : getMimeType(name);
    const packed: ClientFile['packed'] = new Map();
    if (existsSync(`${path}.br`)) packed.set('br', readFile(`${path}.br`));
    return { content, type: type ?? 'application/octet-stream', tag, packed };
  };

  async function send(c: Context, name: string, path: string): Promise<Response> {
    const loading = files.get(name) ?? load(name, path);
    files.set(name, loading);
    const file = await loading;
    const page = name === '/index.html';
    const headers = new Headers({
      'Content-Type': file.type,
      'Cache-Control': name.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      ETag: file.tag,
      Vary: 'Accept-Encoding',
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'strict-origin-when-cross-origin',
      ...(page ? { 'Content-Security-Policy': contentRules(file.content.toString('utf8'), supportChatUrl) } : {}),
    });
    if (c.req.header('If-None-Match') === file.tag) return new Response(null, { status: 304, headers });

    const accepted = c.req.header('Accept-Encoding') ?? '';
    const encoding = COMPRESSIBLE.test(file.type) && ['br', 'gzip'].find((one) => accepted.includes(one));
    if (!encoding) return new Response(new Uint8Array(file.content), { headers });
    const packing = file.packed.get(encoding) ?? pack(file.content, encoding);
    file.packed.set(encoding, packing);
    headers.set('Content-Encoding', encoding);
    return new Response(new Uint8Array(await packing), { headers });
  }

  routes.get('*', async (c, next) => {
    const name = c.req.path;
    const path = paths.get(name);
    if (path) return send(c, name, path);
    // A missing script must fail as one: the client then loads the newer version of itself.
    const opensPage =
      !name.startsWith('/assets/') && (!/\.\w+$/.test(name) || c.req.header('Accept')?.includes('text/html'));
    return opensPage ? send(c, '/index.html', join(folder, 'index.html')) : next();
  });

  return routes;
}
