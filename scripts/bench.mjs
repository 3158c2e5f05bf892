// npm run bench: prints the figures that must stay fast, beside their budgets.
import { join } from 'node:path';
import { buildClient, buildServer, ensureChromium, installPackages, root, run, tool } from './prepare.mjs';

await installPackages();
const chromium = ensureChromium();
await Promise.all([buildServer(), buildClient()]);
await run(tool('esbuild'), [
  'bench/main.ts',
  'bench/saver.ts',
  '--bundle',
  '--platform=node',
  '--format=esm',
  '--target=node20',
  '--packages=external',
  '--log-level=warning',
  '--outdir=dist/bench',
]);
await run(process.execPath, ['--enable-source-maps', join(root, 'dist/bench/main.js'), ...process.argv.slice(2)], {
  env: { ...process.env, CHROMIUM_PATH: chromium },
});
