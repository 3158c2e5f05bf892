import { isMobileNativeShell } from '../../../platform/shells';
import { config } from '../../config';

let report: ((error: unknown) => void) | null = null;

/** Starts reporting to the configured service; without one nothing is loaded or sent. */
export async function startErrorReporting(): Promise<void> {
  if (!config.errorReportingUrl) return;
  const [{ browserTracingIntegration, captureException, init }, { ErrorReportScrubber }] = await Promise.all([
    import('@sentry/browser'),
    import('./errorReportScrubber'),
  ]);
  init({
    dsn: config.errorReportingUrl,
    environment: 'production',
    release: `talvomindra@${config.sourceCommit}`,
    // Streamed spans, and the measurement of clicks, would go out past the scrubber.
    traceLifecycle: 'static',
    integrations: [browserTracingIntegration({ webVitals: { ignore: ['inp'] } })],
    dataCollection: {
      userInfo: false,
      cookies: false,
      httpHeaders: false,
      httpBodies: [],
      urlQueryParams: false,
      stackFrameVariables: false,
    },
    maxBreadcrumbs: 0,
    tracesSampleRate: isMobileNativeShell() ? 0 : config.errorReportingTraceSampleRate,
    beforeSend: ErrorReportScrubber,
    beforeSendTransaction: ErrorReportScrubber,
  });
  report = captureException;
}

export function reportError(error: unknown): void {
  report?.(error);
}
