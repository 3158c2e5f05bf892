import { useEffect, useEffectEvent, useRef } from 'react';
import { useStore } from 'zustand';
import { useNotification } from '../../../core/notices/NotificationProvider';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { compileDayReader, type Day, formatDay } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';
import { titleOf } from '../cards/rowText';
import type { CalendarSettings } from './calendarDays';

/** Says where a page that was added here has gone, when its template dates it on a day that is not shown. */
export function useLeavingPages(rows: readonly DatabaseRow[], settings: CalendarSettings, days: readonly Day[]): void {
  const { showNotification } = useNotification();
  const addedId = useStore(useDatabaseSession().edit, (state) => state.addedId);
  const lastDays = useRef(new Map<string, Day | null>());
  const tell = useEffectEvent(() => {
    const readDay = compileDayReader(settings.date);
    for (const row of rows) {
      const lastDay = lastDays.current.get(row.id);
      if (lastDay === undefined && row.id !== addedId) continue;
      const day = readDay(row);
      lastDays.current.set(row.id, day);
      if (lastDay === undefined || day === lastDay || day === null || days.includes(day)) continue;
      showNotification({ message: `"${titleOf(row, settings.title)}" is on ${formatDay(day, 'long')}.`, type: 'info' });
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page leaves when it changes, not when others are shown
  useEffect(() => tell(), [rows, addedId]);
}
