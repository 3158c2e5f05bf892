// npm run dev: the workspace server, and the front end with live reload on http://localhost:3024.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildServer, installPackages, root, tool } from './prepare.mjs';

await installPackages();
await buildServer();

const children = [
  spawn(process.execPath, ['--enable-source-maps', join(root, 'dist/server/main.js')], {
    cwd: root,
    stdio: 'inherit',
    // The front end passes requests on under its own address.
    env: { SITE_URL: 'http://localhost:3024', ...process.env },
  }),
  spawn(tool('vite'), [], { cwd: root, stdio: 'inherit' }),
];
const stop = () => {
  for (const child of children) child.kill('SIGTERM');
};
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, stop);
for (const child of children) child.on('exit', stop);
