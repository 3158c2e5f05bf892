// npm start: installs and builds what is missing or out of date, then runs the workspace server.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildClient, buildServer, installPackages, root } from './prepare.mjs';

const parent = process.ppid;

try {
  await installPackages();
  await Promise.all([buildServer(), buildClient()]);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}

const server = spawn(
  process.execPath,
  ['--enable-source-maps', join(root, 'dist/server/main.js'), ...process.argv.slice(2)],
  {
    cwd: root,
    stdio: 'inherit',
  },
);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => server.kill(signal));
server.on('exit', (code) => process.exit(code ?? 1));
// npm passes a signal on to its shell, which may end without passing it further. The server would then run on unseen.
if (process.env.npm_lifecycle_event === 'start') {
  setInterval(() => process.ppid !== parent && server.kill('SIGTERM'), 250);
}
