import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '../src/shared/errorText';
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

/** The mail server is away or has refused. That is no fault of this program, so its one sentence is all there is to log. */
export class MailFailure extends Error {
  override name = 'MailFailure';
}

const bodyOf = ({ text, link }: Email) => [text, ...(link ? ['', link] : []), ''].join('\n');

/** Sends through a mail server, such as `smtps://name:password@mail.example.org`. */
export async function createSmtpMail(url: string, from: string): Promise<Mail> {
  const { createTransport } = await import('nodemailer');
  const transport = createTransport(url);
  return {
    async send(email) {
      // As a record, the address is never read as a list of several.
      const to = { name: '', address: email.to };
      await transport.sendMail({ from, to, subject: email.subject, text: bodyOf(email) }).catch((error: unknown) => {
        const reason = errorMessage(error).replace(/\s+/g, ' ');
        throw new MailFailure(`An email could not be sent through the mail server of SMTP_URL (${reason}).`);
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
