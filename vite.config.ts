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

/** What packages bring along though nothing here needs it, by the module that takes its place. */
const NEEDLESS: Record<string, string> = {
  // Every supported browser has its own.
  '@juggle/resize-observer': 'export const { ResizeObserver } = globalThis;',
  // A client for tables of analytics, in the one for files.
  'iceberg-js': 'export class IcebergRestCatalog {}',
  // The editor's text scrolls to its caret by itself.
  'scroll-into-view-if-needed': 'export default () => {};',
  // Signing in with a wallet or with passkeys, which the server does not offer.
  './lib/web3/ethereum': `
    const refuse = () => { throw new Error('Wallets are not supported.'); };
    export { refuse as createSiweMessage, refuse as fromHex, refuse as getAddress, refuse as toHex };`,
  './lib/webauthn': `
    export class WebAuthnApi {}
    const refuse = () => { throw new Error('Passkeys are not supported.'); };
    export {
      refuse as deserializeCredentialCreationOptions, refuse as deserializeCredentialRequestOptions,
      refuse as serializeCredentialCreationResponse, refuse as serializeCredentialRequestResponse,
    };`,
};
const withoutNeedless: Plugin = {
  name: 'without-needless',
  enforce: 'pre',
  resolveId: (id) => (id in NEEDLESS ? `\0${id}` : null),
  load: (id) => NEEDLESS[id.slice(1)] ?? null,
};

/** The router's package names its development build alone, with warnings that nobody is to see in a finished one. */
const productionRouter: Plugin = {
  name: 'production-router',
  apply: 'build',
  enforce: 'pre',
  resolveId: (id) =>
    id === 'react-router' ? join(import.meta.dirname, 'node_modules/react-router/dist/production/index.mjs') : null,
};

/**
 * Browsers may remember until a reload that a script did not arrive, so what is imported later is fetched first. The
 * bundler's own function would begin by linking the files.
 */
const fetchBeforeImports: Plugin = {
  name: 'fetch-before-imports',
  transform(code, id) {
    if (id !== '\0vite/preload-helper.js') return null;
    const renamed = code.replace('export const __vitePreload =', 'const linkAndImport =');
    if (renamed === code) throw new Error('The bundler loads parts in a new way.');
    return `import { fetchPart } from '/src/kit/appFiles.ts';
      ${renamed};
      export const __vitePreload = (load, files, importer) =>
        fetchPart(files).then(() => linkAndImport(load, files, importer));`;
  },
};

/** A screen that imports one piece of the kit or of the databases, or one rule about models, does not load the others. */
const hasSideEffects = (id: string) =>
  /\/src\/(kit|ai\/models|database\/controls)\/\w+\.tsx?$/.test(id) ? false : undefined;

export default defineConfig({
  plugins: [react(), withoutNeedless, productionRouter, fetchBeforeImports, compressScripts, nameSitemap()],
  build: {
    outDir: 'dist/client',
    target: 'es2023',
    sourcemap: true,
    // A file that needs no others is left out otherwise.
    modulePreload: { resolveDependencies: (file, needed) => (needed.length > 0 ? needed : [file]) },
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
