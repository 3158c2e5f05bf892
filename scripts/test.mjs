// npm test: the quick checks, the production build, unit tests, the server's again on PostgreSQL, then journeys in a real
// browser. With words, as in `npm test -- sidebar`, only the unit tests and journeys whose files match.
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { startPostgres } from './postgres.mjs';
import {
  buildClient,
  buildServer,
  ensureHeadlessChromium,
  findFirefox,
  installPackages,
  root,
  run,
  timed,
  tool,
} from './prepare.mjs';

const words = process.argv.slice(2);
const results = join(root, 'test-results');
const unitReport = join(results, 'unit.json');
const postgresReport = join(results, 'postgres.json');
const journeyReport = join(results, 'journeys.json');

function counts() {
  let passed = 0;
  let failed = 0;
  for (const file of [unitReport, postgresReport].filter(existsSync)) {
    const report = JSON.parse(readFileSync(file, 'utf8'));
    passed += report.numPassedTests;
    failed += report.numFailedTests;
  }
  if (existsSync(journeyReport)) {
    const { stats } = JSON.parse(readFileSync(journeyReport, 'utf8'));
    passed += stats.expected + stats.flaky;
    failed += stats.unexpected;
  }
  return { passed, failed };
}

const runUnitTests = (report, filters, settings = {}) =>
  run(
    tool('vitest'),
    ['run', ...filters, '--passWithNoTests', '--reporter=default', '--reporter=json', `--outputFile.json=${report}`],
    { env: { ...process.env, ...settings } },
  );

async function testOnPostgres() {
  const postgres = await startPostgres();
  if (!postgres) return console.log('Skipped the tests on PostgreSQL: this machine has no PostgreSQL 15 or newer.');
  await runUnitTests(postgresReport, ['server/'], { TEST_DATABASE_URL: postgres.url }).finally(postgres.stop);
}

async function playJourneys() {
  const env = { ...process.env, CHROMIUM_PATH: ensureHeadlessChromium() };
  const filters = words.map((word) => `journeys/.*${word}`);
  await run(tool('playwright'), ['test', ...filters, '--pass-with-no-tests'], { env });
}

let failure = null;
try {
  await installPackages();
  rmSync(results, { recursive: true, force: true });
  mkdirSync(results, { recursive: true });
  if (words.length === 0) {
    await run(process.execPath, ['scripts/check.mjs']);
    await timed('build', () => Promise.all([buildServer(), buildClient()]));
  }
  await timed('unit tests', () => runUnitTests(unitReport, words));
  if (words.length === 0) {
    await timed('server tests on PostgreSQL', testOnPostgres);
    if (!findFirefox()) console.log('Skipped the journey in Firefox: this machine has none.');
  }
  await timed('journeys', playJourneys);
} catch (error) {
  failure = error instanceof Error ? error.message : String(error);
}

const { passed, failed } = counts();
if (passed + failed === 0) failure ??= `No file of a test matches ${words.join(' ')}.`;
if (failure) console.error(failure);
console.log(`${passed} passed, ${failed} failed`);
process.exit(failure || failed > 0 ? 1 : 0);
