// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { profilePictureAddress } from './profilePicture';

const uploaded = '/storage/v1/object/public/talvo-mindra-avatars/ada/me.png';
/**
 * The stored address names another host on purpose: only the path after it may count.
 */
const shown = profilePictureAddress(`https://notes.example.org${uploaded}`);

test.each([
  ['one uploaded here', uploaded, shown],
  ['one whose address names another host', `https://evil.example${uploaded}`, shown],
  ['one elsewhere', 'https://evil.example/me.png', null],
  ['another file', uploaded.replace('avatars', 'media'), null],
  ['none', null, null],
])('a profile picture is shown only from the own storage: %s', (_, stored, address) => {
  expect(profilePictureAddress(stored)).toBe(address);
  // The expected address comes from the function under test, so these two checks pin it down: it
  // keeps the path and drops the host it was given.
  expect(shown).toContain(uploaded);
  expect(shown).not.toContain('example');
});
