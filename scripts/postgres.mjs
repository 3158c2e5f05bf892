// A PostgreSQL server of its own for tests and benches, in a temporary folder.
import { execFileSync, spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { chownSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { canInstall, installDebianPackages } from './prepare.mjs';

const OLDEST_VERSION = 15;
const DEBIAN_FOLDER = '/usr/lib/postgresql';

/** The folder with the programs of a PostgreSQL that is new enough. */
function findPostgres() {
  const debian = existsSync(DEBIAN_FOLDER) ? readdirSync(DEBIAN_FOLDER) : [];
  const folders = [
    ...(process.env.PATH ?? '').split(delimiter),
    ...debian.map((version) => join(DEBIAN_FOLDER, version, 'bin')),
  ];
  return folders.find((folder) => {
    const { stdout } = spawnSync(join(folder, 'initdb'), ['--version'], { encoding: 'utf8' });
    return Number(/ (\d+)/.exec(stdout ?? '')?.[1]) >= OLDEST_VERSION;
  });
}

function ensurePostgres() {
  if (findPostgres() || !canInstall()) return findPostgres();
  console.log('Installing PostgreSQL for the tests ...');
  try {
    installDebianPackages(['postgresql']);
  } catch (error) {
    // In a container, starting Debian's own cluster can fail after the programs are in place.
    console.error(`The installation did not finish: ${error.message}`);
  }
  return findPostgres();
}

async function freePort() {
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address();
  await once(probe.close(), 'close');
  return port;
}

/**
 * Starts one, and gives the address of an ordinary owner who may create roles and databases; null when this machine has
 * no PostgreSQL. Without `durable`, commits do not wait for the disk.
 */
export async function startPostgres({ durable = false } = {}) {
  const programs = ensurePostgres();
  if (!programs) return null;
  // PostgreSQL refuses to run as root.
  const idOfNobody = (kind) => Number(execFileSync('id', [kind, 'nobody'], { encoding: 'utf8' }));
  const user = process.getuid?.() === 0 ? { uid: idOfNobody('-u'), gid: idOfNobody('-g') } : null;
  // Root's own temporary folder may be closed to others.
  const folder = mkdtempSync(join(user ? '/tmp' : tmpdir(), 'workspace-postgres-'));
  if (user) chownSync(folder, user.uid, user.gid);
  const call = (program, ...args) =>
    execFileSync(join(programs, program), args, { ...user, cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] });

  const data = join(folder, 'data');
  const port = await freePort();
  const password = randomBytes(12).toString('hex');
  const locale = process.platform === 'linux' ? 'C.UTF-8' : 'en_US.UTF-8';
  call(
    'initdb',
    '-D',
    data,
    '-U',
    'postgres',
    '-N',
    `--locale=${locale}`,
    '--auth-local=trust',
    '--auth-host=scram-sha-256',
  );
  const settings = `-p ${port} -k ${folder} -h 127.0.0.1 -N 400 -c fsync=${durable}`;
  call('pg_ctl', 'start', '-w', '-D', data, '-l', join(folder, 'log'), '-o', settings);

  const stop = () => {
    if (!existsSync(folder)) return;
    call('pg_ctl', 'stop', '-D', data, '-m', 'immediate');
    rmSync(folder, { recursive: true, force: true });
  };
  process.once('exit', stop);
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => process.exit(1));
  const { default: pg } = await import('pg');
  const superuser = new pg.Client({ host: folder, port, user: 'postgres', database: 'postgres' });
  await superuser.connect();
  await superuser.query(`create role owner login createrole createdb password '${password}'`);
  await superuser.end();
  return { url: `postgres://owner:${password}@127.0.0.1:${port}/postgres`, stop };
}
