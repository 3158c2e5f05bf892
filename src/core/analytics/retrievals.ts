import { GROWTH_EVENTS, type GrowthEvent } from '../../shared/growthContract';
import { logger } from '../../shared/logger';

/** The events of one retrieval: a repeated one when this device has seen the key before. */
export function classifyRetrieval(key: string | null | undefined, now = new Date(), storage?: Storage): GrowthEvent[] {
  const events: GrowthEvent[] = [GROWTH_EVENTS.USEFUL_RETRIEVAL];
  if (!key) return events;
  try {
    const store = storage ?? window.localStorage;
    const name = `analytics_retrieval_state:${key}`;
    const seen = store.getItem(name) !== null;
    store.setItem(name, JSON.stringify({ last_retrieval_at: now.toISOString() }));
    if (seen) events.push(GROWTH_EVENTS.REPEAT_RETRIEVAL);
  } catch {
    logger.warn('[Analytics] Retrieval history is unavailable; skipping repeat classification.');
  }
  return events;
}
