/*
 * Builds the frame of the application: start-up work, then the providers around each other, and
 * the router at the centre. Each provider can use those outside it, so their order is part of how
 * they work. The signed-in part is only handed on to AppRouter, which decides when to load and
 * show it.
 */
import { Suspense, useEffect } from 'react';
import { BrowserRouter } from 'react-router';
import { lazyComponent } from '../../kit/lazyComponent';
import { isDesktopShell } from '../../platform/shells';
import { ensureAnalyticsSessionId } from '../analytics/analyticsSession';
import { AuthProvider } from '../auth/AuthProvider';
import { NotificationProvider } from '../notices/NotificationProvider';
import { ReminderNotifications } from '../reminders/ReminderNotifications';
import { SettingsProvider } from '../settings/SettingsProvider';
import { ThemeProvider } from '../theme/ThemeProvider';
import { AppErrorBoundary } from './AppErrorBoundary';
import type { LoadablePart } from './AppPart';
import { AppRouter } from './AppRouter';
import { migrateStoredModelSettings } from './startUp/migrateStoredModelSettings';
import { installStaleAssetReloadGuard } from './startUp/staleAssetReload';

/**
 * The module exports the notice by name, so the loader hands it over as a default export.
 */
const NativeUpdateNotice = lazyComponent(async () => ({
  default: (await import('../updates/NativeUpdateNotice')).NativeUpdateNotice,
}));

/** A component of its own, so that a failure here reaches the error boundary instead of blanking the page. */
function StartUpTasks() {
  // As the first child, this runs its effect before those of the providers, but after their first
  // render. The guard's return value becomes the effect's cleanup.
  useEffect(() => {
    migrateStoredModelSettings();
    ensureAnalyticsSessionId();
    return installStaleAssetReloadGuard();
  }, []);
  return null;
}

/** The providers that wrap both the signed-in and the signed-out application. */
export function AppRoot({ signedInApp }: { signedInApp: LoadablePart }) {
  // The boundary is outermost so that it also catches what the providers throw.
  // ReminderNotifications sits inside the session, settings and theme but outside BrowserRouter,
  // so router hooks can't be used in it.
  return (
    <AppErrorBoundary>
      <StartUpTasks />
      {isDesktopShell() && (
        <Suspense>
          <NativeUpdateNotice />
        </Suspense>
      )}
      <NotificationProvider>
        <AuthProvider>
          <SettingsProvider>
            <ThemeProvider>
              <ReminderNotifications />
              <BrowserRouter useTransitions={false}>
                <AppRouter signedInApp={signedInApp} />
              </BrowserRouter>
            </ThemeProvider>
          </SettingsProvider>
        </AuthProvider>
      </NotificationProvider>
    </AppErrorBoundary>
  );
}
