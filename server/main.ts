import { join, resolve } from 'node:path';
import { warmUpRowQueries } from './api/databases/warmUp';
import { findSettingMistakes } from './checkSettings';
import { moveToPostgres } from './moveToPostgres';
import { startServer } from './server';

// An empty setting counts as none: an empty HOST would open the server to the network.
const PORT = process.env.PORT || '5024';
const HOST = process.env.HOST || '127.0.0.1';
const DATA_DIR = process.env.DATA_DIR || 'data';
const [command] = process.argv.slice(2);

try {
  const mistakes = findSettingMistakes(process.env);
  if (mistakes.length > 0) throw new Error(mistakes.join('\n'));
  if (command === 'move-to-postgres') {
    console.log(`Copied ${await moveToPostgres(resolve(DATA_DIR), process.env.DATABASE_URL)} rows.`);
    process.exit(0);
  }
  if (command) throw new Error(`There is no command "${command}". The only one is "move-to-postgres".`);
  warmUpRowQueries().catch((error) => console.error('The row queries were not warmed up', error));
  const server = await startServer({
    port: Number(PORT),
    host: HOST,
    dataDir: resolve(DATA_DIR),
    // `npm start` names the build that it made. Without it, the newest.
    clientDir: process.env.CLIENT_DIR || join(import.meta.dirname, '../client'),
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
