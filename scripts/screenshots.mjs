// npm run screenshots: makes the pictures of the README anew, from a sample workspace in a real browser.
import { ensureChromium, installPackages, run, tool } from './prepare.mjs';

await installPackages();
const chromium = ensureChromium();
await run(tool('playwright'), ['test', '--reporter=line'], {
  env: { ...process.env, CHROMIUM_PATH: chromium, JOURNEY_FILES: 'screenshots.ts' },
});
