/*
 * Checks that encryption and decryption fit together, and that each kind of mismatch gives null
 * instead of an exception.
 */
import { expect, test } from 'vitest';
import { createSecrets } from './secrets';

test('a stored secret opens only unchanged, for its purpose, with the same server secret', () => {
  const secrets = createSecrets('one');
  const stored = secrets.encrypt('key:ada', 'sk-ä123');
  // The same text under the same purpose differs each time, because a random nonce goes in.
  expect(stored).not.toBe(secrets.encrypt('key:ada', 'sk-ä123'));
  expect(createSecrets('one').decrypt('key:ada', stored)).toBe('sk-ä123');
  expect([
    secrets.decrypt('key:bob', stored),
    createSecrets('two').decrypt('key:ada', stored),
    secrets.decrypt('key:ada', stored.slice(0, -3)),
    secrets.decrypt('key:ada', 'enc1:'),
    secrets.decrypt('key:ada', 'sk-ä123'),
  ]).toEqual([null, null, null, null, null]);
});
