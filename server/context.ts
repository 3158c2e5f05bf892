import type { Addresses } from './addresses';
import type { ChangeFeed } from './database/changeFeed';
import type { Database } from './database/database';
import type { Disk } from './disk';
import type { Log } from './log';
import type { Mail } from './mail';
import type { Secrets } from './secrets';
import type { Sessions } from './sessions';
import type { Tokens } from './tokens';

/** What every part of the server works with. */
export interface ServerContext {
  database: Database;
  changes: ChangeFeed;
  /** The settings of the process: environment variables by name. */
  settings: Readonly<Record<string, string | undefined>>;
  /** The folder that holds everything the server stores. */
  dataDir: string;
  disk: Disk;
  addresses: Addresses;
  tokens: Tokens;
  secrets: Secrets;
  sessions: Sessions;
  mail: Mail;
  log: Log;
  now: () => Date;
}
