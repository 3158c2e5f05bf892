// npm test: types, lint, the production build, unit tests, the server's again on PostgreSQL, then journeys in a real browser.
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
  tool,
} from './prepare.mjs';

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

async function step(name, work) {
  const start = performance.now();
  await work();
  console.log(`${name}: ${((performance.now() - start) / 1000).toFixed(1)} s`);
}

const runUnitTests = (report, filters = [], settings = {}) =>
  run(tool('vitest'), ['run', ...filters, '--reporter=default', '--reporter=json', `--outputFile.json=${report}`], {
    env: { ...process.env, ...settings },
  });

async function testOnPostgres() {
  const postgres = await startPostgres();
  if (!postgres) return console.log('Skipped the tests on PostgreSQL: this machine has no PostgreSQL 15 or newer.');
  await runUnitTests(postgresReport, ['server/'], { TEST_DATABASE_URL: postgres.url }).finally(postgres.stop);
}

let failure = null;
try {
  await installPackages();
  rmSync(results, { recursive: true, force: true });
  mkdirSync(results, { recursive: true });
  const chromium = ensureHeadlessChromium();
  await step('types, lint and layers', () =>
    Promise.all([
      run(tool('tsc'), ['--noEmit', '-p', '.']),
      run(tool('tsc'), ['-p', 'tsconfig.shared.json']),
      run(tool('biome'), ['check', '--diagnostic-level=warn']),
      run(process.execPath, ['scripts/layers.mjs']),
    ]),
  );
  await step('build', () => Promise.all([buildServer(), buildClient()]));
  await step('unit tests', () => runUnitTests(unitReport));
  await step('server tests on PostgreSQL', testOnPostgres);
  if (!findFirefox()) console.log('Skipped the journey in Firefox: this machine has none.');
  await step('journeys', () =>
    run(tool('playwright'), ['test'], {
      env: { ...process.env, CHROMIUM_PATH: chromium, PLAYWRIGHT_JSON_OUTPUT_NAME: journeyReport },
    }),
  );
} catch (error) {
  failure = error instanceof Error ? error.message : String(error);
}

const { passed, failed } = counts();
if (failure) console.error(failure);
console.log(`${passed} passed, ${failed} failed`);
process.exit(failure || failed > 0 ? 1 : 0);
