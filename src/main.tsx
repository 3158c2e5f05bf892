/*
 * Starts the application, in a browser or in a native shell. The first screen's code is requested
 * before anything else; then the page-wide handlers are installed, the query client and React's
 * root are made, and `start` renders into that root. In a shell, `start` waits for the stored
 * sign-in or for the end of the patience, whichever comes first; elsewhere it runs at once.
 */
import './kit/base.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { registerAccountCache } from './core/accountCaches';
import { createPart } from './core/app/AppPart';
import { AppRoot } from './core/app/AppRoot';
import { signedOutApp } from './core/app/AppRouter';
import { installConsoleNoiseFilter } from './core/app/startUp/consoleNoiseFilter';
import { startErrorReporting } from './core/app/startUp/errorReporting';
import { keepFilesFromReplacingTheApp } from './core/app/startUp/fileDropGuard';
import { leaveKeysToInputMethods } from './core/app/startUp/inputMethodKeys';
import { getActiveSession } from './core/auth/activeSession';
import { bootstrapNativeAuthStorage } from './core/auth/sessionLayer';
import { registerNativeDeepLinkRouter } from './core/links/deepLinks/deepLinkRouter';
import { configurePageLookup } from './core/links/openLink';
import { isInShell } from './platform/shells';
import { logger } from './shared/logger';

/** The first screen waits at most this long for the shell's record of who is signed in. */
const SHELL_PATIENCE_MS = 5000;

const signedInApp = createPart(async () => (await import('./shell')).ProtectedRoutes);

// What this page will show travels while everything else starts. Where that fails, its screen says so.
const firstApp = getActiveSession() ? signedInApp : signedOutApp;
// Nothing here waits for this load, so the empty catch only keeps a failure from becoming an
// unhandled rejection.
firstApp.load().catch(() => {});

leaveKeysToInputMethods();
installConsoleNoiseFilter();
keepFilesFromReplacingTheApp();
// The import stands inside the callback, so setting up the lookup does not load the page service
// yet.
configurePageLookup(async (pageId) => (await import('./data/pages/PageService')).PageService.getPage(pageId));
startErrorReporting().catch((error: unknown) => logger.error('Error reporting could not start:', error));

// Without a connection, a change would wait without a word.
const queryClient = new QueryClient({ defaultOptions: { mutations: { networkMode: 'always' } } });
registerAccountCache(() => queryClient.clear());
const element = document.getElementById('root');
if (!element) throw new Error('The page has no element for the application.');
const root = createRoot(element);

function start(): void {
  registerNativeDeepLinkRouter();
  root.render(
    <QueryClientProvider client={queryClient}>
      <AppRoot signedInApp={signedInApp} />
    </QueryClientProvider>,
  );
}

if (isInShell()) {
  const patience = new Promise((resolve) => setTimeout(resolve, SHELL_PATIENCE_MS));
  const storage = bootstrapNativeAuthStorage().catch(() => {});
  // The race settles once, so `start` runs once. A bootstrap that fails has been turned into a
  // fulfilled promise above, and so leads to rendering too instead of leaving the page blank.
  void Promise.race([storage, patience]).then(start);
} else {
  start();
}
