import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, rename, rm, stat, utimes } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { connect as connectSocket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { createClient } from '@supabase/supabase-js';
import pg from 'pg';
import { WebSocket } from 'ws';
import { ensureDatabaseFolder } from './database/databaseFolder';
import { openEmbeddedDatabase } from './database/embeddedDatabase';
import { changedFunctions, schemaSteps } from './database/migrations';
import { silentLog } from './log';
import { type RunningServer, type ServerOptions, startServer } from './server';

// Node 20 has none of its own, and the client library looks for one.
if (!('WebSocket' in globalThis)) Object.assign(globalThis, { WebSocket });

const connect = (address: string, accessToken?: string) =>
  createClient(address, 'public-key', {
    db: { schema: 'talvo_mindra' },
    ...(accessToken ? { accessToken: async () => accessToken } : { auth: { persistSession: false } }),
  });
export type TestClient = ReturnType<typeof connect>;

export interface TestUser {
  id: string;
  email: string;
  accessToken: string;
  refreshToken: string;
  /** The client library of the hosted backend, signed in as this user. */
  client: TestClient;
  /** Asks the REST API as this user: `await user.api('/v1/pages', { method: 'POST', body: { title: 'Plan' } })`. */
  api(path: string, options?: { method?: string; body?: unknown; headers?: Record<string, string> }): Promise<Response>;
  /** Asks the REST API for something that must succeed, and reads the answer. */
  send<Answer>(method: string, path: string, body?: unknown): Promise<Answer>;
}

export interface TestServer extends RunningServer {
  dataDir: string;
  /** A client with this access token; without one, that of a visitor. */
  clientWith(accessToken?: string): TestClient;
  /** A new account; the first one of a server is its owner. */
  signUp(email: string, password?: string): Promise<TestUser>;
}

export const TEST_PASSWORD = 'correct horse battery';

/** A PostgreSQL server on which tests may create databases. With it, test servers use that instead of the embedded engine. */
export const TEST_POSTGRES = process.env.TEST_DATABASE_URL;

async function administerPostgres(statement: string, postgres: string): Promise<void> {
  const client = new pg.Client(postgres);
  await client.connect();
  await client.query(statement).finally(() => client.end());
}

/** The settings for an external database that belongs to a data folder; it is created when it is missing. */
export async function postgresSettings(dataDir: string, postgres: string) {
  const name = `test_${createHash('sha256').update(dataDir).digest('hex').slice(0, 16)}`;
  await administerPostgres(`create database ${name}`, postgres).catch((error) => {
    if (error.code !== '42P04') throw error;
  });
  const url = new URL(postgres);
  url.pathname = name;
  return { DATABASE_URL: url.href, SERVER_SECRET: createHash('sha256').update(name).digest('hex') };
}

/**
 * A server on a free port over a fresh folder, in the time that it takes to copy a prepared database. A test of the
 * embedded engine itself passes `settings: { DATABASE_URL: '' }`.
 */
export async function startTestServer(options: Partial<ServerOptions> = {}): Promise<TestServer> {
  const dataDir = options.dataDir ?? (await mkdtemp(join(tmpdir(), 'workspace-')));
  const postgres = options.settings?.DATABASE_URL === undefined ? TEST_POSTGRES : undefined;
  // Inherited, not copied: tests change their settings while the server runs.
  const settings = Object.assign(
    Object.create(options.settings ?? {}),
    postgres && (await postgresSettings(dataDir, postgres)),
  );
  const server = await startServer({
    port: 0,
    host: '127.0.0.1',
    dataDir,
    log: silentLog,
    preparedDatabase: settings.DATABASE_URL ? undefined : await preparedDatabase(),
    ...options,
    settings,
  });

  return {
    ...server,
    dataDir,
    clientWith: (accessToken) => connect(server.address, accessToken),
    async close() {
      await server.close();
      if (!options.dataDir) await rm(dataDir, { recursive: true, force: true });
    },
    async signUp(email, password = TEST_PASSWORD) {
      const reply = await fetch(`${server.address}/auth/v1/signup`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ email, password }),
      });
      const session = await reply.json();
      if (!session.access_token) throw new Error(`No account for ${email}: ${JSON.stringify(session)}`);
      const { user, access_token: accessToken, refresh_token: refreshToken } = session;
      return actAt(server.address, { id: user.id, email, accessToken, refreshToken });
    },
  };
}

type TestSession = Pick<TestUser, 'id' | 'email' | 'accessToken' | 'refreshToken'>;

/** A signed-in user at a server's address: the same session works in another process, or after a restart. */
export function actAt(address: string, { id, email, accessToken, refreshToken }: TestSession): TestUser {
  const api: TestUser['api'] = (path, { method = 'GET', body, headers } = {}) =>
    fetch(`${address}/api${path}`, {
      method,
      headers: {
        Authorization: `Bearer ${accessToken}`,
        ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
        ...headers,
      },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    });
  return {
    id,
    email,
    accessToken,
    refreshToken,
    client: connect(address, accessToken),
    api,
    async send(method, path, body) {
      const reply = await api(path, { method, body });
      const answer = await reply.json();
      if (reply.status >= 300) throw new Error(`${method} ${path}: ${reply.status} ${JSON.stringify(answer)}`);
      return answer;
    },
  };
}

/** Asks for something a hundred times, and leaves each time before or while the reply begins. */
export async function askAndLeave(address: string, path: string, { accessToken }: TestUser): Promise<void> {
  const { hostname, port } = new URL(address);
  for (let count = 0; count < 100; count++) {
    const socket = connectSocket(Number(port), hostname).on('error', () => {});
    socket.write(`GET ${path} HTTP/1.1\r\nHost: ${hostname}:${port}\r\nAuthorization: Bearer ${accessToken}\r\n\r\n`);
    await sleep(count % 5);
    socket.destroy();
  }
  await sleep(200);
}

export interface ServerProcess {
  address: string;
  stop(signal?: NodeJS.Signals): Promise<unknown>;
}

/** The built server in a process of its own. */
export async function startServerProcess(settings: Record<string, string>): Promise<ServerProcess> {
  const child = spawn(process.execPath, ['dist/builds/server/main.js'], {
    env: { ...process.env, DATABASE_URL: '', PORT: '0', ...settings },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = once(child, 'exit');
  const stop = (signal?: NodeJS.Signals) => {
    child.kill(signal);
    return ended;
  };
  for await (const line of createInterface({ input: child.stdout })) {
    const address = /ready at (\S+)/.exec(line)?.[1];
    if (address) return { address, stop };
  }
  throw new Error('The server ended before it was ready.');
}

const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

/** A database with today's schema, made once and shared by all test runs on this machine. */
export async function preparedDatabase(): Promise<string> {
  const cache = join(tmpdir(), 'workspace-prepared');
  const engine = createRequire(import.meta.url).resolve('@electric-sql/pglite');
  const name = createHash('sha256')
    .update(`${engine}\n${(await stat(engine)).mtimeMs}\n${JSON.stringify([schemaSteps, changedFunctions])}`)
    .digest('hex')
    .slice(0, 16);
  const folder = join(cache, name);
  if (await exists(folder)) return folder;

  await mkdir(cache, { recursive: true });
  const lock = `${folder}.lock`;
  for (;;) {
    if (await exists(folder)) return folder;
    const mine = await mkdir(lock).then(
      () => true,
      () => false,
    );
    if (mine) break;
    // A run that was stopped half-way leaves its lock behind.
    const held = await stat(lock).catch(() => null);
    if (held && Date.now() - held.mtimeMs > 60_000) await rm(lock, { recursive: true, force: true });
    await sleep(100);
  }
  // On a busy machine this takes longer than others wait for a lock that nobody touches.
  const heartbeat = setInterval(() => utimes(lock, new Date(), new Date()).catch(() => {}), 5000);
  try {
    const draft = `${folder}.draft`;
    await rm(draft, { recursive: true, force: true });
    await ensureDatabaseFolder(draft);
    const database = await openEmbeddedDatabase(draft);
    await database.close();
    await rename(draft, folder);
    return folder;
  } finally {
    clearInterval(heartbeat);
    await rm(lock, { recursive: true, force: true });
  }
}
