import { expect, test } from 'vitest';
import { findSettingMistakes } from './checkSettings';

test.each([
  ['PORT', ['0', '5024', ''], ['abc', '99999', '-1']],
  ['SITE_URL', ['https://example.org/', 'http://nas:8080'], ['example.org', 'nas:8080', 'https://example.org/notes']],
  ['TRUSTED_PROXIES', ['0', '1', ''], ['true', '10.0.0.1']],
  ['SIGN_UP', ['open', ' Closed '], ['false', 'close']],
  ['SMTP_URL', ['smtp://127.0.0.1:25', 'smtps://me%40example.org:secret@mail.example.org'], ['mail.example.org']],
  [
    'DATABASE_URL',
    ['postgresql://owner:secret@db/notes?sslmode=require', 'postgres://owner@/notes?host=/run/postgresql'],
    ['notes', 'postgres://owner:secret#1@db/notes'],
  ],
  ['PUSH_CONTACT', ['mailto:me@example.org'], ['me@example.org']],
  ['PUSH_TRUSTED_HOSTS', ['push.example.org, 127.0.0.1:8443', '[::1]:80'], ['http://push.example.org/x', 'a b']],
  ['SIGN_IN_TEST_PROVIDER', ['1', '0'], ['maybe']],
  ['MAIL_FROM', ['notes@example.org', 'Our notes <notes@example.org>'], ['abc', 'Our notes']],
  ['AI_URL_GROQ', ['http://127.0.0.1:8080/v1'], ['localhost:8080']],
])('a mistake in %s is named, without its password', (name, usable, mistaken) => {
  for (const value of usable) expect(findSettingMistakes({ [name]: value }), value).toEqual([]);
  for (const value of mistaken) {
    const mistakes = findSettingMistakes({ [name]: value });
    expect(mistakes, value).toEqual([expect.stringContaining(`${name} must be`)]);
    expect(mistakes[0]).not.toContain('secret');
  }
});

test('half of the settings for Google is a mistake', () => {
  expect(findSettingMistakes({ GOOGLE_CLIENT_ID: 'id', GOOGLE_CLIENT_SECRET: 'secret' })).toEqual([]);
  expect(findSettingMistakes({ GOOGLE_CLIENT_ID: 'id' })).toEqual([expect.stringContaining('GOOGLE_CLIENT_SECRET')]);
});
