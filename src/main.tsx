import './kit/base.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { createPart } from './core/AppPart';
import { AppRoot } from './core/AppRoot';
import { bootstrapNativeAuthStorage } from './core/auth/sessionLayer';
import { registerNativeDeepLinkRouter } from './core/deepLinks/deepLinkRouter';
import { logger } from './core/logger';
import { installConsoleNoiseFilter } from './core/startUp/consoleNoiseFilter';
import { startErrorReporting } from './core/startUp/errorReporting';
import { isDesktopShell, isMobileShell } from './platform/shells';

/** The first screen waits at most this long for the shell's record of who is signed in. */
const SHELL_PATIENCE_MS = 5000;

const signedInApp = createPart(async () => (await import('./shell')).ProtectedRoutes);

installConsoleNoiseFilter();
startErrorReporting().catch((error: unknown) => logger.error('Error reporting could not start:', error));

const queryClient = new QueryClient();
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

if (isDesktopShell() || isMobileShell()) {
  const patience = new Promise((resolve) => setTimeout(resolve, SHELL_PATIENCE_MS));
  const storage = bootstrapNativeAuthStorage().catch(() => {});
  void Promise.race([storage, patience]).then(start);
} else {
  start();
}
