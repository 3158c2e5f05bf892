import { useEffect } from 'react';
import { BrowserRouter } from 'react-router';
import { ensureAnalyticsSessionId } from '../analytics/analyticsSession';
import { AuthProvider } from '../auth/AuthProvider';
import { NotificationProvider } from '../notices/NotificationProvider';
import { SettingsProvider } from '../settings/SettingsProvider';
import { ThemeProvider } from '../theme/ThemeProvider';
import { AppErrorBoundary } from './AppErrorBoundary';
import type { LoadablePart } from './AppPart';
import { AppRouter } from './AppRouter';
import { migrateStoredModelSettings } from './startUp/migrateStoredModelSettings';
import { installStaleAssetReload } from './startUp/staleAssetReload';

/** Everything that is there whoever is signed in, around the application that fits. */
export function AppRoot({ signedInApp }: { signedInApp: LoadablePart }) {
  useEffect(() => {
    migrateStoredModelSettings();
    ensureAnalyticsSessionId();
    return installStaleAssetReload();
  }, []);

  return (
    <AppErrorBoundary>
      <NotificationProvider>
        <AuthProvider>
          <SettingsProvider>
            <ThemeProvider>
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
