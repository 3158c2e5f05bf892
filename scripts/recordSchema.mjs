// npm run schema:record: marks the new schema files as shipped. From then on a test fails when one of them changes.
import { createHash } from 'node:crypto';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './prepare.mjs';

const folder = join(root, 'server/schema');
const record = join(folder, 'shipped.txt');
const shipped = readFileSync(record, 'utf8');
for (const file of readdirSync(folder).sort()) {
  if (!file.endsWith('.sql') || shipped.includes(`  ${file}\n`)) continue;
  const sql = readFileSync(join(folder, file), 'utf8').replaceAll('\r\n', '\n');
  appendFileSync(record, `${createHash('sha256').update(sql).digest('hex')}  ${file}\n`);
  console.log(`Recorded ${file}`);
}
