import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Log } from './log';

export interface Email {
  to: string;
  subject: string;
  text: string;
  /** The address that the email asks its reader to open. */
  link?: string;
}

export interface Mail {
  send(email: Email): Promise<void>;
}

/** Without a mail service, emails lie in the data folder, and the console shows where their link leads. */
export function createMailFolder(dataDir: string, log: Log, now: () => Date): Mail {
  const folder = join(dataDir, 'mail');
  let count = 0;
  return {
    async send({ to, subject, text, link }) {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      count += 1;
      const name = `${now().toISOString().replace(/[:.]/g, '-')}-${process.pid}-${count}.txt`;
      const email = [`To: ${to}`, `Subject: ${subject}`, '', text, ...(link ? ['', link] : []), ''].join('\n');
      await writeFile(join(folder, name), email, { mode: 0o600 });
      log.info(`Mail for ${to}: ${subject}${link ? `\n  ${link}` : ''}`);
    },
  };
}
