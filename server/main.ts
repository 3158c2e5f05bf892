import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { moveToPostgres } from './moveToPostgres';
import { startServer } from './server';

const { PORT = '5024', HOST = '127.0.0.1', DATA_DIR = 'data' } = process.env;

try {
  if (process.argv[2] === 'move-to-postgres') {
    console.log(`Copied ${await moveToPostgres(resolve(DATA_DIR), process.env.DATABASE_URL)} rows.`);
    process.exit(0);
  }
  const server = await startServer({
    port: Number(PORT),
    host: HOST,
    dataDir: resolve(DATA_DIR),
    clientDir: join(dirname(fileURLToPath(import.meta.url)), '../client'),
    settings: process.env,
  });
  // An unhandled rejection in one request must not take the server down.
  process.on('unhandledRejection', (error) => console.error('Something failed unnoticed', error));
  let stopping = false;
  const stop = async () => {
    if (stopping) return;
    stopping = true;
    await server.close();
    process.exit(0);
  };
  process.on('SIGINT', stop);
  process.on('SIGTERM', stop);
  process.on('SIGHUP', stop);
  console.log(`TalvoMindra is ready at ${server.address}`);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
