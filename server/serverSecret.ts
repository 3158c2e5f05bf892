import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ServerContext } from './context';

const MIN_LENGTH = 32;

function checkLength(secret: string, source: string): string {
  if (secret.trim().length >= MIN_LENGTH) return secret;
  throw new Error(`${source} must hold at least ${MIN_LENGTH} random characters: all sign-ins rest on it.`);
}

/** The secret behind tokens and stored keys: from the settings, or made at the first start and kept in the data folder. */
export async function readServerSecret(dataDir: string, settings: ServerContext['settings']): Promise<string> {
  // Processes that each made their own would refuse each other's tokens.
  if (settings.SERVER_SECRET || settings.DATABASE_URL)
    return checkLength(settings.SERVER_SECRET ?? '', 'SERVER_SECRET');
  const file = join(dataDir, 'token-secret');
  if (!existsSync(file)) {
    await writeFile(`${file}.new`, randomBytes(48).toString('base64url'), { mode: 0o600, flush: true });
    await rename(`${file}.new`, file);
  }
  return checkLength(await readFile(file, 'utf8'), `The file ${file} (delete it to get a new one)`);
}
