import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto';

/** Encrypts what must be stored but not be readable in a copy of the database, such as a user's API key. */
export interface Secrets {
  /** `purpose` binds the result to its place, such as `api-key:<user id>`: it decrypts under no other. */
  encrypt(purpose: string, text: string): string;
  /** Null when the value was changed, or encrypted for another purpose or with another server secret. */
  decrypt(purpose: string, stored: string): string | null;
}

const PREFIX = 'enc1:';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Tells an encrypted value from one that was stored in the clear before. */
export const isEncrypted = (stored: string) => stored.startsWith(PREFIX);

export function createSecrets(serverSecret: string): Secrets {
  const key = Buffer.from(hkdfSync('sha256', serverSecret, '', 'stored secrets', 32));
  return {
    encrypt(purpose, text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(Buffer.from(purpose));
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return PREFIX + Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64url');
    },
    decrypt(purpose, stored) {
      if (!isEncrypted(stored)) return null;
      const bytes = Buffer.from(stored.slice(PREFIX.length), 'base64url');
      try {
        const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, NONCE_BYTES), {
          authTagLength: TAG_BYTES,
        });
        decipher.setAAD(Buffer.from(purpose)).setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
        return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString();
      } catch {
        return null;
      }
    },
  };
}
