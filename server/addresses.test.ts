import { expect, test } from 'vitest';
import { createAddresses } from './addresses';

const local = createAddresses({ host: '127.0.0.1', port: 5024 });
const hosted = createAddresses({ host: '0.0.0.0', port: 5024, site: 'https://notes.example.org/' });

test.each([
  ['http://127.0.0.1:5024/login', true],
  ['http://localhost:5024/login?recovery=1', true],
  ['http://localhost:5024/auth/desktop-callback', true],
  ['talvomindra://login', true],
  ['com.orrinwell.talvomindra://login?add_account=1', true],
  ['http://localhost:5024/api/v1/pages', false],
  ['http://localhost:9999/login', false],
  ['http://localhost:5024@example.com/login', false],
  ['https://example.com/login', false],
  ['//example.com/login', false],
  ['talvomindra://elsewhere', false],
  ['javascript:alert(1)', false],
])('sign-in may return to %s: %s', (address, allowed) => {
  expect(local.isReturn(address)).toBe(allowed);
});

test('links lead to the configured address, or to the own one that was asked, whatever host a request names', () => {
  const asked = ['evil.example', 'localhost:9999', 'localhost:5024'].map((host) => `http://${host}/auth/v1/recover`);
  expect(asked.map(local.originOf)).toEqual([
    'http://127.0.0.1:5024',
    'http://127.0.0.1:5024',
    'http://localhost:5024',
  ]);
  expect(asked.map(hosted.originOf)).toEqual(Array(3).fill('https://notes.example.org'));
  expect(hosted.isReturn('https://notes.example.org/login')).toBe(true);
});

test('the server answers under its own names only', () => {
  const hosts = ['localhost:5024', '[::1]:5024', 'notes.example.org', 'localhost:9999', 'evil.example:5024', ''];
  expect(hosts.filter(hosted.isHost)).toEqual(['localhost:5024', '[::1]:5024', 'notes.example.org']);
  expect(['127.0.0.1:5024', '127.0.0.1:9999'].filter(local.isHost)).toEqual(['127.0.0.1:5024']);
});

test('its own pages and those of the shells may call, others may not', () => {
  const origins = ['http://localhost:5024', 'capacitor://localhost', 'https://tauri.localhost', 'tauri://localhost'];
  expect(origins.filter((origin) => !local.isClient(origin))).toEqual([]);
  const foreign = ['https://example.com', 'null', 'https://localhost.example.com', 'http://localhost:9999'];
  expect(foreign.filter(local.isClient)).toEqual([]);
});
