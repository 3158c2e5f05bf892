// npm run dev: the workspace server, which starts again when its code changes, and the front end with live reload on
// http://localhost:3024.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { watch } from 'node:fs';
import { join } from 'node:path';
import { buildServer, installPackages, root, SERVER_SOURCES, tool } from './prepare.mjs';

await installPackages();
let build = await buildServer();

const startServer = () =>
  spawn(process.execPath, ['--enable-source-maps', join(build, 'main.js')], {
    cwd: root,
    stdio: 'inherit',
    // The front end passes requests on under its own address.
    env: { SITE_URL: 'http://localhost:3024', ...process.env },
  });
let server = startServer();
const client = spawn(tool('vite'), [], { cwd: root, stdio: 'inherit' });

async function stopServer() {
  if (server.exitCode === null && server.signalCode === null && server.kill('SIGTERM')) await once(server, 'exit');
}

let restarting = Promise.resolve();
async function restart() {
  console.log('The code of the server has changed. It starts again ...');
  build = await buildServer();
  await stopServer();
  server = startServer();
}

/** An editor can save many files at once. */
let saved;
for (const folder of SERVER_SOURCES) {
  watch(join(root, folder), { recursive: true }, (_event, name) => {
    if (name?.includes('.test.')) return;
    clearTimeout(saved);
    saved = setTimeout(() => {
      // A file that does not compile leaves the server as it runs.
      restarting = restarting.then(restart).catch((error) => console.error(error.message));
    }, 100);
  });
}

async function stop() {
  client.kill('SIGTERM');
  await stopServer();
  process.exit();
}
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, stop);
client.on('exit', stop);
