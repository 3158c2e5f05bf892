import { defineConfig } from '@playwright/test';
import { findHeadlessChromium } from './scripts/prepare.mjs';

/** Journeys: what a person does, in a real browser, each worker against a server and data folder of its own. */
export default defineConfig({
  testDir: 'journeys',
  testMatch: process.env.JOURNEY_FILES ?? '*.journey.ts',
  globalSetup: './journeys/prepareData.ts',
  outputDir: 'test-results/journeys',
  fullyParallel: true,
  workers: process.env.JOURNEY_WORKERS ? Number(process.env.JOURNEY_WORKERS) : 4,
  retries: process.env.CI ? 1 : 0,
  timeout: 90_000,
  expect: { timeout: 15_000 },
  reporter: [['list'], ['json', { outputFile: 'test-results/journeys.json' }]],
  use: {
    viewport: { width: 1280, height: 800 },
    // Pictures of every step would take a tenth of the time; one of the failure is kept.
    trace: { mode: 'retain-on-failure', screenshots: false },
    screenshot: 'only-on-failure',
    launchOptions: { executablePath: findHeadlessChromium() },
  },
});
