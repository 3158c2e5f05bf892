import { appendFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress } from 'node:zlib';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/** The local workspace server that `npm run dev` talks to. */
const server = `http://127.0.0.1:${process.env.PORT ?? 5024}`;

/** The strongest compression is too slow for a request to wait for, so the server finds it ready beside large scripts. */
const compressScripts: Plugin = {
  name: 'compress-scripts',
  async writeBundle({ dir = '' }, bundle) {
    const scripts = Object.values(bundle).flatMap((file) =>
      file.type === 'chunk' && file.code.length > 20_000 ? file : [],
    );
    await Promise.all(
      scripts.map(async ({ fileName, code }) =>
        writeFile(join(dir, `${fileName}.br`), await promisify(brotliCompress)(code)),
      ),
    );
  },
};

/** Crawlers accept only a full address for the sitemap, so it is named only where the build knows the public site. */
function nameSitemap(): Plugin {
  let site = '';
  return {
    name: 'name-sitemap',
    configResolved({ env }) {
      site = String(env.VITE_PUBLIC_SITE_URL ?? '').replace(/\/+$/, '');
    },
    async writeBundle({ dir = '' }) {
      if (site) await appendFile(join(dir, 'robots.txt'), `Sitemap: ${site}/sitemap.xml\n`);
    },
  };
}

/** The text editor brings a substitute for what every supported browser has. */
const nativeResizeObserver: Plugin = {
  name: 'native-resize-observer',
  enforce: 'pre',
  resolveId: (id) => (id === '@juggle/resize-observer' ? '\0resize-observer' : null),
  load: (id) => (id === '\0resize-observer' ? 'export const { ResizeObserver } = globalThis;' : null),
};

/** A screen that imports one piece of the kit does not load the others. */
const hasSideEffects = (id: string) => (/\/src\/kit\/\w+\.tsx?$/.test(id) ? false : undefined);

export default defineConfig({
  plugins: [react(), nativeResizeObserver, compressScripts, nameSitemap()],
  build: {
    outDir: 'dist/client',
    target: 'es2023',
    sourcemap: true,
    chunkSizeWarningLimit: 800,
    rolldownOptions: { treeshake: { moduleSideEffects: hasSideEffects } },
  },
  server: {
    port: 3024,
    strictPort: true,
    proxy: Object.fromEntries(
      ['/api', '/auth/v1', '/auth/ensure-membership', '/rest', '/storage', '/functions', '/realtime', '/health'].map(
        (path) => [path, { target: server, ws: path === '/realtime' }],
      ),
    ),
  },
});
