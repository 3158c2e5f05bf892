import { expect, test } from 'vitest';
import { createAddresses } from './addresses';

const local = createAddresses({ host: '127.0.0.1', port: 5024 });
const hosted = createAddresses({ host: '0.0.0.0', port: 5024, site: 'https://notes.example.org/' });
const request = 'http://localhost:5024/auth/v1/authorize';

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
  expect(local.isReturn(address, request)).toBe(allowed);
});

test('a forged host never gets into letters, and a development server in front may ask for its own pages', () => {
  expect(local.originOf('http://evil.example/auth/v1/recover')).toBe('http://127.0.0.1:5024');
  expect(local.originOf('http://localhost:3024/auth/v1/recover')).toBe('http://localhost:3024');
  expect(local.isReturn('http://localhost:3024/login', 'http://localhost:3024/auth/v1/recover')).toBe(true);
  expect(local.isReturn('http://evil.example/login', 'http://evil.example/auth/v1/recover')).toBe(false);
  expect(hosted.originOf('http://evil.example/auth/v1/recover')).toBe('https://notes.example.org');
  expect(hosted.isReturn('https://notes.example.org/login', 'http://notes.example.org/auth/v1/recover')).toBe(true);
});

test('pages of this machine and of the shells may call, others may not', () => {
  const origins = ['http://localhost:3024', 'capacitor://localhost', 'https://tauri.localhost', 'tauri://localhost'];
  expect(origins.filter((origin) => !local.isClient(origin))).toEqual([]);
  expect(['https://example.com', 'null', 'https://localhost.example.com'].filter(local.isClient)).toEqual([]);
});
