// npm run bench: prints the figures that must stay fast, beside their budgets.
import { join } from 'node:path';
import { buildBench, buildClient, buildServer, ensureChromium, installPackages, run } from './prepare.mjs';

await installPackages();
const chromium = ensureChromium();
const [folder] = await Promise.all([buildBench(), buildServer(), buildClient()]);
await run(process.execPath, ['--enable-source-maps', join(folder, 'main.js'), ...process.argv.slice(2)], {
  env: { ...process.env, CHROMIUM_PATH: chromium },
});
