// npm run check: types, lint and layers. Takes seconds, and is the first part of npm test.
import { installPackages, run, timed, tool } from './prepare.mjs';

await installPackages();
await timed('types, lint and layers', async () => {
  const checks = await Promise.allSettled([
    run(tool('tsc'), ['--noEmit', '-p', '.']),
    run(tool('tsc'), ['-p', 'tsconfig.shared.json']),
    run(tool('biome'), ['check', '--diagnostic-level=warn']),
    run(process.execPath, ['scripts/layers.mjs']),
  ]);
  if (checks.some(({ status }) => status === 'rejected')) process.exitCode = 1;
});
