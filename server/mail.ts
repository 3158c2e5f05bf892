import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { generateUuid } from '../src/shared/ids';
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

const bodyOf = ({ text, link }: Email) => [text, ...(link ? ['', link] : []), ''].join('\n');

/** Sends through a mail server, such as `smtps://name:password@mail.example.org`. */
export async function createSmtpMail(url: string, from: string): Promise<Mail> {
  const { createTransport } = await import('nodemailer');
  const transport = createTransport(url);
  return {
    async send(email) {
      // As a record, the address is never read as a list of several.
      await transport.sendMail({
        from,
        to: { name: '', address: email.to },
        subject: email.subject,
        text: bodyOf(email),
      });
    },
  };
}

/** Without a mail server, emails are written to the data folder, and the console shows where their link leads. */
export function createMailFolder(dataDir: string, log: Log, now: () => Date): Mail {
  const folder = join(dataDir, 'mail');
  return {
    async send(email) {
      const { to, subject, link } = email;
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const name = `${now().toISOString().replace(/[:.]/g, '-')}-${generateUuid().slice(0, 8)}.txt`;
      await writeFile(join(folder, name), `To: ${to}\nSubject: ${subject}\n\n${bodyOf(email)}`, { mode: 0o600 });
      log.info(`Mail for ${to}: ${subject}${link ? `\n  ${link}` : ''}`);
    },
  };
}
