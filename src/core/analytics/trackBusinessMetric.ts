/*
 * Stores a growth event as one row that joins the event, the signed-in user, the analytics session
 * and a description of the current visit. An event must first pass the contract check, then a user
 * must be found in the session. The row goes straight to the table, and if that returns an error,
 * the same row goes to an Edge Function. Each failure ends in the log, so callers can't tell
 * whether the event was recorded.
 */
import { GROWTH_CONTRACT, isGrowthEvent } from '../../shared/growthContract';
import type { JsonRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { BackendClient } from '../backend/BackendClient';
import { ensureAnalyticsSessionId } from './analyticsSession';

/** The first of the names that the browser's description of itself contains. */
const firstNamed = <Name extends string>(userAgent: string, names: Name[]) =>
  names.find((name) => userAgent.includes(name));

/**
 * Campaign values that the address lacks are null, not missing.
 */
function describeVisit() {
  const query = new URLSearchParams(window.location.search);
  // The names searched for are in lower case. Their order matters: Chrome also calls itself
  // Safari, so 'chrome' has to be tried first.
  const userAgent = navigator.userAgent.toLowerCase();
  return {
    url: window.location.href,
    referrer: document.referrer,
    utm_source: query.get('utm_source'),
    utm_medium: query.get('utm_medium'),
    utm_campaign: query.get('utm_campaign'),
    device_type: firstNamed(userAgent, ['mobile', 'tablet']) ?? 'desktop',
    browser: firstNamed(userAgent, ['chrome', 'firefox', 'safari']) ?? 'other',
  };
}

/**
 * Takes its visit fields from describeVisit, so a field added there becomes part of the stored row
 * too.
 */
interface BusinessMetricEvent extends ReturnType<typeof describeVisit> {
  event_type: string;
  user_id: string;
  session_id: string;
  metadata: JsonRecord;
}

/** Records one business event of the signed-in user. Best effort: it never fails to its caller. */
export async function trackBusinessMetric(eventType: string, metadata: JsonRecord = {}): Promise<void> {
  // Checked before anything is asked of the backend, so an unknown event costs no request.
  if (!isGrowthEvent(eventType)) {
    logger.warn('[Analytics] Ignoring event outside the versioned growth contract.', { eventType });
    return;
  }
  try {
    const { data } = await BackendClient.auth.getSession();
    const userId = data.session?.user.id;
    if (!userId) {
      logger.debug('[Analytics] Skipping business metric without an authenticated session.', { eventType });
      return;
    }
    // The contract version comes after the spread metadata, so a caller can't replace it.
    const event: BusinessMetricEvent = {
      event_type: eventType,
      user_id: userId,
      session_id: ensureAnalyticsSessionId(),
      ...describeVisit(),
      metadata: { ...metadata, growth_contract_version: GROWTH_CONTRACT.version },
    };
    // Only an error that is returned leads to the fallback; one that is thrown goes to the catch
    // below.
    const { error } = await BackendClient.from('app_business_metrics').insert(event);
    if (!error) return;
    logger.warn('[Analytics] Direct insert failed, attempting Edge Function fallback...', error.message);
    const fallback = await BackendClient.functions.invoke('talvo-mindra-analytics-ingest', {
      body: { type: 'business_event', data: event },
    });
    if (fallback.error) logger.error('[Analytics] Edge Function fallback also failed:', fallback.error);
    else logger.info('[Analytics] Metric recorded successfully via Edge Function fallback');
  } catch (error) {
    logger.error('[Analytics] Failed to record business metric:', error);
  }
}
