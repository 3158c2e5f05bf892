// npm start: installs and builds what is missing or out of date, then runs the workspace server.
import { spawn } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { buildClient, buildServer, installPackages, root } from './prepare.mjs';

const parent = process.ppid;

const dataDir = resolve(root, process.env.DATA_DIR || 'data');

/** Whether a server runs on the data folder. Whatever else is wrong with the folder, the server says better. */
async function isInUse() {
  try {
    const { tryLock } = await import('fs-native-extensions');
    const file = openSync(join(dataDir, 'server.lock'), 'r+');
    const isFree = tryLock(file);
    closeSync(file);
    return !isFree;
  } catch {
    return false;
  }
}

let builds;
try {
  // Known before any package changes that the running server uses.
  if (!process.env.DATABASE_URL && (await isInUse())) {
    throw new Error(
      `TalvoMindra already runs on the folder ${dataDir}. Stop it first, or set DATA_DIR to another folder.`,
    );
  }
  await installPackages();
  builds = await Promise.all([buildServer(), buildClient()]);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}

const [serverBuild, clientBuild] = builds;
const server = spawn(
  process.execPath,
  ['--enable-source-maps', join(serverBuild, 'main.js'), ...process.argv.slice(2)],
  {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, CLIENT_DIR: clientBuild },
  },
);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => server.kill(signal));
server.on('exit', (code) => process.exit(code ?? 1));
// npm passes a signal on to its shell, which may end without passing it further. The server would then run on unseen.
if (process.env.npm_lifecycle_event === 'start') {
  setInterval(() => process.ppid !== parent && server.kill('SIGTERM'), 250);
}
