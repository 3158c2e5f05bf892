import { randomBytes } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { getRequestListener } from '@hono/node-server';
import { createAddresses } from './addresses';
import { createApp } from './app';
import { serveRealtime } from './backend/realtime/socket';
import { readCatalogue } from './backend/tables/catalogue';
import { OPEN_SCHEMAS } from './backend/tables/routes';
import { createChangeFeed } from './changeFeed';
import type { ServerContext } from './context';
import { openDatabase } from './database';
import { ensureDatabaseFolder } from './databaseFolder';
import { consoleLog, type Log } from './log';
import { createMailFolder } from './mail';
import { createSessions } from './sessions';
import { createTokens } from './tokens';

export interface ServerOptions {
  /** 0 takes any free port. */
  port: number;
  host: string;
  dataDir: string;
  /** The folder of the built client; without one only the interfaces answer. */
  clientDir?: string;
  settings?: Record<string, string | undefined>;
  log?: Log;
  now?: () => Date;
  /** A database folder to copy instead of making a new one. */
  preparedDatabase?: string;
}

export interface RunningServer {
  address: string;
  context: ServerContext;
  close(): Promise<void>;
}

function listen(server: Server, port: number, host: string): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, host, () => {
      server.off('error', reject);
      const address = server.address() as AddressInfo;
      resolve(address.port);
    });
  });
}

/** The secret behind all tokens, made at the first start and readable by its owner only. */
async function readSecret(dataDir: string): Promise<string> {
  const file = join(dataDir, 'token-secret');
  try {
    await writeFile(file, randomBytes(48).toString('base64url'), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if (!(error instanceof Error && 'code' in error && error.code === 'EEXIST')) throw error;
  }
  return readFile(file, 'utf8');
}

export async function startServer(options: ServerOptions): Promise<RunningServer> {
  const { host, dataDir, settings = {}, log = consoleLog, now = () => new Date() } = options;
  await mkdir(dataDir, { recursive: true, mode: 0o700 });

  let listener: ReturnType<typeof getRequestListener> | undefined;
  const server = createServer((request, response) => {
    if (listener) return void listener(request, response);
    response.writeHead(503, { 'Retry-After': '1', 'Content-Type': 'text/plain' }).end('TalvoMindra is starting.');
  });
  const port = await listen(server, options.port, host);

  const databaseFolder = join(dataDir, 'database');
  await ensureDatabaseFolder(databaseFolder, options.preparedDatabase);
  const database = await openDatabase(databaseFolder, {
    onListenerError: (error) => log.error('A change was not passed on', error),
  });
  const tokens = createTokens(await readSecret(dataDir), now);
  const open = await database.asService((sql) => sql.query<{ id: string }>('select id from auth.sessions'));
  const context: ServerContext = {
    database,
    changes: await createChangeFeed(database, log),
    settings,
    dataDir,
    addresses: createAddresses({
      host,
      port,
      site: settings.SITE_URL,
      desktopCallback: settings.BACKEND_DESKTOP_CALLBACK_URL,
    }),
    tokens,
    sessions: createSessions(
      tokens,
      open.map((session) => session.id),
    ),
    mail: createMailFolder(dataDir, log, now),
    log,
    now,
  };
  const catalogue = await database.asService((sql) => readCatalogue(sql, OPEN_SCHEMAS));
  const closeSockets = serveRealtime(server, context);
  listener = getRequestListener(createApp(context, catalogue).fetch);

  return {
    address: context.addresses.own,
    context,
    async close() {
      closeSockets();
      await new Promise((resolve) => {
        server.close(resolve);
        server.closeAllConnections();
      });
      await database.close();
    },
  };
}
