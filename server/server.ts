/*
 * Starts the server step by step and keeps a shared list of closers for what has been opened.
 * `startServer` runs `open` and then the jobs; when a step fails or the caller closes the server,
 * the list is worked off from its end. `open` claims the data folder, takes the port and only then
 * opens the database, so early requests get a 503 until the app becomes the listener at the very
 * end. The port has to be known before the addresses are made, and the database before the context
 * that the later steps share.
 */
import { existsSync } from 'node:fs';
import { access, constants, mkdir } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import { dirname, join } from 'node:path';
import { getRequestListener } from '@hono/node-server';
import { createAddresses } from './addresses';
import { ensurePushKeys } from './api/reminders/pushKeys';
import { createApp } from './app';
import { serveRealtime } from './backend/realtime/socket';
import { sortStrayFiles } from './backend/storage/strayFiles';
import { readCatalog } from './backend/tables/catalog';
import { OPEN_SCHEMAS } from './backend/tables/routes';
import { clientFiles } from './clientFiles';
import type { ServerContext } from './context';
import { createChangeFeed } from './database/changeFeed';
import type { Database } from './database/database';
import { ensureDatabaseFolder } from './database/databaseFolder';
import { openEmbeddedDatabase } from './database/embeddedDatabase';
import { openExternalDatabase } from './database/externalDatabase';
import { joinFolder, lockFolder } from './database/folderLock';
import { createProblemLog, reasonOf } from './database/problemLog';
import { createDisk, freeBytesAt } from './disk';
import { oneByOne } from './http/oneByOne';
import { JOBS } from './jobs';
import { type JobRunner, startJobs } from './jobs/runner';
import { consoleLog, type Log } from './log';
import { createMailFolder, createSmtpMail } from './mail';
import { refuseMovedFolder } from './moveToPostgres';
import { createSecrets } from './secrets';
import { readServerSecret } from './serverSecret';
import { createSessions } from './sessions';
import { watchStored } from './storedSizes';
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
  /** Replaces the real free-space reading, for tests. */
  freeBytes?: () => number;
}

export interface RunningServer {
  address: string;
  context: ServerContext;
  jobs: JobRunner;
  close(): Promise<void>;
}

/**
 * Resolves with the port that was really taken: for port 0 the system picks one, and only
 * `server.address()` can tell which. A port in use is reported by an `error` event and not by an
 * exception from `listen`, so the handler is attached before the call.
 */
function listen(server: Server, port: number, host: string): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', (error) => {
      const code = 'code' in error ? error.code : undefined;
      const message =
        code === 'EADDRINUSE'
          ? `Port ${port} is in use. Stop what uses it, or set PORT to another one.`
          : code === 'EACCES'
            ? `This user may not listen on port ${port}. Set PORT to one above 1023.`
            : `The server cannot listen on ${host} (${code}). Set HOST to an address of this machine, or to 0.0.0.0 for all.`;
      reject(new Error(message, { cause: error }));
    });
    server.listen(port, host, () => {
      const address = server.address();
      resolve(typeof address === 'object' && address ? address.port : port);
    });
  });
}

/** Also creates those above it. Node's `recursive` option never ends in a folder that takes none, such as `/proc`. */
async function createFolder(folder: string): Promise<void> {
  // The walk upwards ends at the first folder that exists, and the missing ones are made on the
  // way back. For `/srv/a/b` with only `/srv` there, `/srv/a` comes first and then `b`, both with
  // access for this user alone.
  if (existsSync(folder)) return;
  await createFolder(dirname(folder));
  await mkdir(folder, { mode: 0o700 }).catch((error) => {
    // Another process that starts at the same time may have been faster.
    if (error.code !== 'EEXIST') throw error;
  });
}

async function ensureDataFolder(dataDir: string): Promise<void> {
  try {
    await createFolder(dataDir);
    // The dot refuses a file.
    await access(`${dataDir}/.`, constants.W_OK);
  } catch (cause) {
    throw new Error(`DATA_DIR must be a folder that this user may write to: ${reasonOf(cause)}`, { cause });
  }
}

export async function startServer(options: ServerOptions): Promise<RunningServer> {
  // What has been opened so far, to be closed in reverse: at the end, or when a later step fails.
  const opened: (() => unknown)[] = [];
  const close = async () => {
    // `splice(0)` empties the list while taking it, so a second call finds nothing left to close.
    // Each closer is awaited before the next one runs, because later things use earlier ones: the
    // jobs are closed before the database, and the data folder is given up last.
    for (const one of opened.splice(0).reverse()) await one();
  };
  try {
    const context = await open(options, (one) => opened.push(one));
    const jobs = await startJobs(context, JOBS);
    opened.push(jobs.close);
    return { address: context.addresses.own, context, jobs, close };
  } catch (error) {
    await close();
    throw error;
  }
}

async function open(options: ServerOptions, opened: (close: () => unknown) => void): Promise<ServerContext> {
  const { host, dataDir, settings = {}, log = consoleLog, now = () => new Date() } = options;
  await ensureDataFolder(dataDir);
  // Stays true with the embedded database, whose data folder is locked below. With `DATABASE_URL`
  // the folder is joined instead, and `joinFolder` supplies the answer, which `sortStrayFiles`
  // receives near the end.
  let isAlone = true;
  if (settings.DATABASE_URL) {
    const folder = joinFolder(dataDir);
    isAlone = folder.isAlone;
    opened(folder.leave);
  } else {
    refuseMovedFolder(dataDir);
    opened(lockFolder(dataDir));
  }
  const secret = await readServerSecret(dataDir, settings);

  // Stays undefined until `open` is nearly done. The handler below reads it anew for each request,
  // so a single assignment switches from the 503 to the app while the server keeps its port.
  let listener: ReturnType<typeof getRequestListener> | undefined;
  const server = createServer(
    oneByOne((request, response) => {
      if (listener) return void listener(request, response);
      // A browser that came early asks again by itself.
      response
        .writeHead(503, { 'Retry-After': '1', Refresh: '1', 'Content-Type': 'text/plain' })
        .end('TalvoMindra is starting.');
    }),
  );
  // Uploads of long recordings need a generous timeout.
  server.requestTimeout = 0;
  server.keepAliveTimeout = 65_000;
  const port = await listen(server, options.port, host);

  let database: Database | undefined;
  // Handed over before the database is opened, so that a failure there still frees the port;
  // `database` is then undefined and skipped. `closeAllConnections` ends connections that `close`
  // would otherwise wait for. The database comes after them, since requests may still be using it.
  opened(async () => {
    await new Promise((resolve) => {
      server.close(resolve);
      server.closeAllConnections();
    });
    await database?.close();
  });

  const disk = createDisk(options.freeBytes ?? (() => freeBytesAt(dataDir)));
  const onBackgroundError = createProblemLog(log, now);
  if (settings.DATABASE_URL) {
    database = await openExternalDatabase(settings.DATABASE_URL, { onBackgroundError });
  } else {
    const folder = join(dataDir, 'database');
    await ensureDatabaseFolder(folder, options.preparedDatabase);
    const onRefusal = (isRefused: boolean) =>
      isRefused
        ? log.warn(`The disk of ${dataDir} is full: saving is refused until there is room. Deleting still works.`)
        : log.info('There is room on the disk again, and saving works.');
    database = await openEmbeddedDatabase(folder, { onBackgroundError, disk, onRefusal });
  }

  const tokens = createTokens(secret, now);
  const { SITE_URL: site, BACKEND_DESKTOP_CALLBACK_URL: desktopCallback, SMTP_URL, MAIL_FROM } = settings;
  const addresses = createAddresses({ host, port, site, desktopCallback });
  const sender = MAIL_FROM || `TalvoMindra <no-reply@${new URL(addresses.own).hostname}>`;
  const context: ServerContext = {
    database,
    changes: await createChangeFeed(database, log),
    settings,
    dataDir,
    disk,
    addresses,
    tokens,
    secrets: createSecrets(secret),
    sessions: createSessions(tokens, database),
    mail: SMTP_URL ? await createSmtpMail(SMTP_URL, sender) : createMailFolder(dataDir, log, now),
    log,
    now,
  };
  opened(watchStored(context, onBackgroundError));
  const catalog = await database.asService((sql) => readCatalog(sql, OPEN_SCHEMAS));
  opened(serveRealtime(server, context));
  const client = await clientFiles(options.clientDir, context.settings.VITE_SUPPORT_CHAT_BASE_URL);
  await sortStrayFiles(context, isAlone);
  await ensurePushKeys(context);
  // From here on requests reach the app. An earlier assignment would let them in before the stray
  // files are sorted and `ensurePushKeys` has finished.
  listener = getRequestListener(createApp(context, catalog, client).fetch);
  return context;
}
