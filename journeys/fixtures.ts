import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { PGlite } from '@electric-sql/pglite';
import { test as base, expect, type Page, type Route } from '@playwright/test';

const SERVER = 'dist/builds/server/main.js';
/** How much later each answer comes than on this machine, so that all journeys can be played on a slow line. */
const LATE_MS = Number(process.env.JOURNEY_LATE_MS ?? 0);
export const PASSWORD = 'correct horse battery';

/** An account with direct access to the server, bypassing the screens. */
export interface Person {
  id: string;
  email: string;
  accessToken: string;
  /** Asks the REST API, and fails when it refuses: `await person.api('/v1/pages', { title: 'Plan' })`. */
  api<Reply>(path: string, body?: unknown, method?: string): Promise<Reply>;
}

export interface Server {
  address: string;
  dataDir: string;
  signUp(name: string): Promise<Person>;
  /** Stops the server, runs `meanwhile`, and starts it again at the same address. */
  restart(meanwhile?: () => Promise<void>): Promise<void>;
}

let people = 0;

const headers = { 'Content-Type': 'application/json' };

/** Signs up or in, and returns the session. */
async function askForSession(address: string, path: string, email: string) {
  const reply = await fetch(`${address}/auth/v1/${path}`, {
    method: 'POST',
    headers,
    body: JSON.stringify({ email, password: PASSWORD }),
  });
  return reply.json();
}

export async function signUp(address: string, name: string): Promise<Person> {
  people += 1;
  const email = `${name}-${process.pid}-${people}@example.com`;
  const { access_token, user } = await askForSession(address, 'signup', email);
  return {
    id: user.id,
    email,
    accessToken: access_token,
    async api(path, body, method = body === undefined ? 'GET' : 'POST') {
      const answer = await fetch(`${address}/api${path}`, {
        method,
        headers: { ...headers, Authorization: `Bearer ${access_token}` },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      });
      if (!answer.ok) throw new Error(`${method} ${path}: ${answer.status} ${await answer.text()}`);
      return answer.json();
    },
  };
}

type Settings = Record<string, string>;

interface RunningServer {
  address: string;
  pid: number;
  stop(): Promise<void>;
}

export async function startServer(dataDir: string, port = '0', settings: Settings = {}): Promise<RunningServer> {
  const server = spawn(process.execPath, ['--enable-source-maps', SERVER], {
    env: { ...process.env, PORT: port, DATA_DIR: dataDir, SIGN_IN_TEST_PROVIDER: '1', ...settings },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const stop = async () => {
    server.kill('SIGTERM');
    await once(server, 'exit');
  };
  for await (const line of createInterface({ input: server.stdout })) {
    const address = /ready at (\S+)/.exec(line)?.[1];
    if (address) return { address, pid: server.pid ?? 0, stop };
  }
  throw new Error('The server ended before it was ready.');
}

/** A data folder as the first start leaves it; `prepareData.ts` makes it before the workers start. */
export function preparedData(): string {
  const folder = process.env.JOURNEY_PREPARED_DATA;
  if (!folder) throw new Error('The journeys were started without their global setup.');
  return folder;
}

/** Makes what no user can make, in the folder of a server that is not running. */
export async function changeDataFolder(dataDir: string, statement: string, values: unknown[] = []): Promise<void> {
  const database = new PGlite(join(dataDir, 'database'));
  await database.query(statement, values).finally(() => database.close());
}

/** Fills in the sign-in screen that is open, and waits for the workspace. */
export async function signInWithForm(page: Page, { email }: Person, destination = /\/dashboard$/): Promise<void> {
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Password').fill(PASSWORD);
  await page.getByRole('button', { name: 'Sign in with Email' }).click();
  await expect(page).toHaveURL(destination);
}

export async function chooseAccount(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: /^Switch from/ }).press('Enter');
  await page.getByRole('menuitem', { name }).click();
}

/** Shows the workspace of another account that the browser holds. */
export async function switchAccount(page: Page, { email }: Person): Promise<void> {
  await chooseAccount(page, email);
  await expect(page.getByRole('heading', { name: 'Welcome back' })).toContainText(email.split('@')[0] ?? '');
}

/** Signs in with one more account, beside those that the browser holds already. */
export async function addAccount(page: Page, person: Person): Promise<void> {
  await chooseAccount(page, 'Add account');
  await signInWithForm(page, person);
}

export async function signIn(page: Page, person: Person): Promise<void> {
  await page.goto('/login');
  await signInWithForm(page, person);
}

/** Opens the workspace as it is after signing in, without the second that each journey would spend in the form. */
async function openSignedIn(page: Page, address: string, { email }: Person): Promise<void> {
  const { origin, hostname } = new URL(address);
  const session = await askForSession(address, 'token?grant_type=password', email);
  const { user, ...tokens } = session;
  const stored = {
    [`talvomindra-${hostname.split('.')[0]}-auth-token`]: session,
    'talvomindra.backend.accounts': [{ accountId: user.id, user, tokens, savedAt: Date.now() }],
  };
  const localStorage = Object.entries(stored).map(([name, value]) => ({ name, value: JSON.stringify(value) }));
  await page.context().setStorageState({ cookies: [], origins: [{ origin, localStorage }] });
  await page.goto('/dashboard');
}

/** `server`: one for each worker, over a folder of its own. `person`: a fresh account, signed in on the page. */
export const test = base.extend<{ person: Person }, { server: Server; serverSettings: Settings }>({
  serverSettings: [{}, { scope: 'worker' }],
  server: [
    async ({ serverSettings }, use) => {
      const dataDir = await mkdtemp(join(tmpdir(), 'journey-'));
      await cp(preparedData(), dataDir, { recursive: true });
      let running = await startServer(dataDir, '0', serverSettings);
      const { address } = running;
      const restart: Server['restart'] = async (meanwhile) => {
        await running.stop();
        try {
          await meanwhile?.();
        } finally {
          running = await startServer(dataDir, new URL(address).port, serverSettings);
        }
      };
      await use({ address, dataDir, restart, signUp: (name) => signUp(address, name) });
      await running.stop();
      await rm(dataDir, { recursive: true, force: true });
    },
    { scope: 'worker', timeout: 120_000 },
  ],
  baseURL: async ({ server }, use) => use(server.address),
  context: async ({ context }, use) => {
    const answerLate = async (route: Route) => {
      await sleep(LATE_MS);
      // Its window may have been closed meanwhile.
      await route.continue().catch(() => {});
    };
    if (LATE_MS > 0) await context.route(/\/(api|rest|auth)\//, answerLate);
    await use(context);
  },
  person: async ({ server, page }, use) => {
    const person = await server.signUp('person');
    await openSignedIn(page, server.address, person);
    await use(person);
  },
});

export { expect };
