import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { schemaSteps } from '.';

const folder = new URL('.', import.meta.url);

test('no shipped step has changed', () => {
  const current = schemaSteps.map(
    ({ name, sql }) => `${createHash('sha256').update(sql.replaceAll('\r\n', '\n')).digest('hex')}  ${name}.sql`,
  );
  const shipped = readFileSync(new URL('shipped.txt', folder), 'utf8').trim().split(/\r?\n/);
  expect(
    shipped.filter((line) => !current.includes(line)).map((line) => line.slice(66)),
    'Existing databases have run these files and will never run them again. Put them back as they were, and make the ' +
      'change in a new numbered file. (`npm run schema:record` marks new files as shipped.)',
  ).toEqual([]);
});

test('every SQL file is a step', () => {
  const files = readdirSync(folder).filter((file) => file.endsWith('.sql'));
  expect(schemaSteps.map(({ name }) => `${name}.sql`).sort(), 'List each file in server/schema/index.ts.').toEqual(
    files.sort(),
  );
});
