/*
 * Keeps one JSON record that maps each shown occurrence to the time it was shown. Asking and
 * marking go through the same filtered read, so an entry counts only while it is younger than the
 * lifetime, and each marking also writes the record back without its expired entries.
 */
import { asRecord } from '../../shared/json';
import { localStore, type SafeStorage } from '../safeStorage';

const SEVEN_DAYS_MS = 7 * 24 * 60 * 60_000;

/**
 * The time is part of the key, so a reminder that comes again at a new time counts as new. With
 * neither id nor time the key is empty, and markShown stores nothing.
 */
const noticeKey = (reminderId: string | null, remindAt?: string | null) =>
  remindAt ? `${reminderId || 'unknown'}:${remindAt}` : (reminderId ?? '');

/** The reminders that this device has shown, shared by its tabs, so that each occurrence shows once. */
export class RecentReminderNotices {
  constructor(
    private readonly storage: Pick<SafeStorage, 'getJson' | 'setJson'> = localStore,
    private readonly key = 'talvomindra.reminders.recentlyShown',
    private readonly lifetimeMs = SEVEN_DAYS_MS,
    private readonly now = Date.now,
  ) {}

  hasRecentlyShown(reminderId: string | null, remindAt?: string | null): boolean {
    return this.readFresh().has(noticeKey(reminderId, remindAt));
  }

  markShown(reminderId: string | null, remindAt?: string | null): void {
    const key = noticeKey(reminderId, remindAt);
    if (key) this.storage.setJson(this.key, Object.fromEntries(this.readFresh().set(key, this.now())));
  }

  private readFresh(): Map<string, unknown> {
    const entries = Object.entries(asRecord(this.storage.getJson(this.key)));
    // An unreadable time becomes NaN, which fails the comparison, so a damaged entry counts as not
    // shown.
    return new Map(entries.filter(([, time]) => Number(time) > 0 && this.now() - Number(time) < this.lifetimeMs));
  }
}
