import { generateUuid } from '../../shared/ids';
import { tabStore } from '../safeStorage';

const ID_KEY = 'analytics_session_id';
const DAY_KEY = 'analytics_session_day';

/** This tab's analytics session: a new one for each tab and each day (UTC). */
export function ensureAnalyticsSessionId(now = new Date()): string {
  const today = now.toISOString().slice(0, 10);
  const day = tabStore.getText(DAY_KEY);
  let id = tabStore.getText(ID_KEY);
  if (!id || (day && day !== today)) {
    id = generateUuid();
    tabStore.setText(ID_KEY, id);
  }
  tabStore.setText(DAY_KEY, today);
  return id;
}
