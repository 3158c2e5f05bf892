// What a fresh machine needs before anything can run. Plain JavaScript without packages, because it installs them.
import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { takeBuild } from './builds.mjs';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** Runs a command in the project folder with its output shown; rejects when it fails. */
export function run(command, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: root, stdio: 'inherit', ...options });
    child.on('error', reject);
    child.on('exit', (code, signal) => {
      if (code === 0) resolve();
      else reject(new Error(`${[command, ...args].join(' ')} ended with ${signal ?? `code ${code}`}`));
    });
  });
}

/** Does the work, and says how long it took. */
export async function timed(name, work) {
  const start = performance.now();
  await work();
  console.log(`${name}: ${((performance.now() - start) / 1000).toFixed(1)} s`);
}

/** The path of a tool that an installed package brings. */
export const tool = (name) => join(root, 'node_modules', '.bin', name);

function fingerprint(paths, settings = []) {
  const hash = createHash('sha256').update(settings.join('\n'));
  const add = (path) => {
    const info = statSync(path, { throwIfNoEntry: false });
    if (!info) return;
    if (info.isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name));
    else hash.update(path.slice(root.length)).update('\0').update(readFileSync(path));
  };
  for (const path of paths) add(join(root, path));
  return hash.digest('hex');
}

/** Does the work when the inputs have changed since it last succeeded. */
async function whenStale(stampPath, inputs, work) {
  const stamp = join(root, stampPath);
  const now = fingerprint(inputs);
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === now) return;
  await work();
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, now);
}

export async function installPackages() {
  await whenStale('node_modules/.installed', ['package.json', 'package-lock.json'], async () => {
    console.log('Installing packages ...');
    // `npm ci` empties the folder first, which would break programs that run from it; it is for new machines only.
    const command = existsSync(join(root, 'node_modules')) ? 'install' : 'ci';
    // The build needs its tools also on a server that sets NODE_ENV=production.
    await run('npm', [command, '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']);
  });
}

/** The folders that the server is made from. */
export const SERVER_SOURCES = ['server', 'src/shared', 'src/database/engine'];

/** Bundles of server code, with one for each `*.worker.ts`, which a thread of its own loads, and the SQL that it starts with. */
function bundle(name, entries, sources) {
  return takeBuild(name, fingerprint([...sources, 'package-lock.json']), async (folder) => {
    const isSql = (path) => !path.endsWith('.ts');
    cpSync(join(root, 'server/schema'), join(folder, 'schema'), { recursive: true, filter: isSql });
    await run(tool('esbuild'), [
      ...entries,
      'server/**/*.worker.ts',
      '--entry-names=[name]',
      '--bundle',
      '--platform=node',
      '--format=esm',
      '--target=node20',
      '--packages=external',
      '--sourcemap',
      '--log-level=warning',
      `--outdir=${folder}`,
    ]);
  });
}

/** Gives the folder of the build, which `dist/builds/server` leads to. */
export const buildServer = () => bundle('server', ['server/main.ts'], SERVER_SOURCES);

export const buildBench = () =>
  bundle('bench', ['bench/main.ts', 'bench/saver.ts'], ['bench', 'server', 'src', 'scripts']);

/** The client, whose settings are built into it. Gives the folder of the build, which `dist/builds/client` leads to. */
export async function buildClient() {
  const settings = Object.entries(process.env)
    .filter(([name]) => name.startsWith('VITE_'))
    .sort();
  const inputs = fingerprint(['src', 'public', 'index.html', 'vite.config.ts', 'package-lock.json'], settings);
  return takeBuild('client', inputs, async (folder) => {
    console.log('Building the application ...');
    await run(tool('vite'), ['build', '--logLevel', 'warn', '--outDir', folder, '--emptyOutDir']);
  });
}

export const canInstall = () => existsSync('/etc/debian_version') && process.getuid?.() === 0;

export function installDebianPackages(names) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  execFileSync('apt-get', ['update', '-qq'], { stdio: 'inherit', env });
  execFileSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env,
  });
}

const browserNames = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
/** Chromium without the code of its windows: the journeys take a third less time in it. */
const HEADLESS_SHELL = 'chromium-headless-shell';

function findOnPath(names) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find((path) => existsSync(path));
}

export const findChromium = () => process.env.CHROMIUM_PATH || findOnPath(browserNames);

/** The browser of the journeys. */
export const findHeadlessChromium = () => process.env.CHROMIUM_PATH || findOnPath([HEADLESS_SHELL, ...browserNames]);

/** One journey is played in it, where it is installed. */
export const findFirefox = () => findOnPath(['firefox', 'firefox-esr']);

function installChromium(name) {
  if (!canInstall()) return;
  console.log(`Installing ${name} ...`);
  installDebianPackages([name, 'fonts-noto-core', 'fonts-noto-color-emoji']);
}

function orExplain(path) {
  if (path) return path;
  throw new Error('Chromium is missing. Install it so that "chromium" is on your PATH, or name it in CHROMIUM_PATH.');
}

/** A Chromium: from a setting, from PATH, or, on Debian as root, installed. */
export function ensureChromium() {
  if (!findChromium()) installChromium('chromium');
  return orExplain(findChromium());
}

/** Where it cannot be installed, as on an older Debian, a whole browser does too. */
export function ensureHeadlessChromium() {
  if (!process.env.CHROMIUM_PATH && !findOnPath([HEADLESS_SHELL])) {
    try {
      installChromium(HEADLESS_SHELL);
    } catch {
      return ensureChromium();
    }
  }
  return orExplain(findHeadlessChromium());
}
