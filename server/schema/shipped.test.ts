/*
 * Compares the hashes of the current steps with the lines of `shipped.txt`: a recorded line must
 * still exist, and a step without one may not replace a function.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { schemaSteps } from '../database/migrations';

const shipped = readFileSync(new URL('shipped.txt', import.meta.url), 'utf8')
  .trim()
  .split(/\r?\n/);
/**
 * A line is 64 hex digits, two spaces and the file name, so `slice(66)` leaves `001-roles.sql`.
 * CRLF becomes LF first, or a Windows checkout would change the hashes.
 */
const current = schemaSteps.map(({ name, sql }) => ({
  sql,
  line: `${createHash('sha256').update(sql.replaceAll('\r\n', '\n')).digest('hex')}  ${name}.sql`,
}));

test('no shipped step has changed', () => {
  const lines = current.map(({ line }) => line);
  expect(
    shipped.filter((line) => !lines.includes(line)).map((line) => line.slice(66)),
    'Existing databases have run these files and will never run them again. Put them back as they were, and make the ' +
      'change in a new numbered file. (`npm run schema:record` marks new files as shipped.)',
  ).toEqual([]);
});

test('no new step changes a function', () => {
  const steps = current.filter(({ line, sql }) => !shipped.includes(line) && /create or replace function/i.test(sql));
  expect(
    steps.map(({ line }) => line.slice(66)),
    'A function that changes stands in `server/schema/functions`, which runs after the numbered files.',
  ).toEqual([]);
});
