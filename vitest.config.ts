import react from '@vitejs/plugin-react';
import { defineConfig } from 'vitest/config';

// Rules and services run in plain Node; a test that draws starts with `// @vitest-environment happy-dom`.
export default defineConfig({
  plugins: [react()],
  test: {
    include: ['{src,server,scripts}/**/*.test.{ts,tsx}'],
    globalSetup: 'scripts/beforeUnitTests.mjs',
    environment: 'node',
    // Newer versions of Node.js have a storage of their own, which would hide that of the test's browser.
    execArgv: 'localStorage' in globalThis ? ['--no-experimental-webstorage'] : [],
    restoreMocks: true,
    testTimeout: 20_000,
    // A workspace server of its own starts in some of them.
    hookTimeout: 60_000,
  },
});
