import { useEffect, useEffectEvent, useRef } from 'react';
import { useStore } from 'zustand';
import { useNotification } from '../../../core/notices/NotificationProvider';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { compileDayReader, type Day, formatDay } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';
import { titleOf } from '../cards/rowText';
import type { CalendarSettings } from './calendarDays';

/** Says where the page that was added last has gone, when its template dates it on a day that is not shown. */
export function useLeavingPage(rows: readonly DatabaseRow[], settings: CalendarSettings, days: readonly Day[]): void {
  const { showNotification } = useNotification();
  const addedId = useStore(useDatabaseSession().edit, (state) => state.addedId);
  const added = rows.find(({ id }) => id === addedId);
  const day = added ? compileDayReader(settings.date)(added) : null;
  const before = useRef<{ id: string | null; day: Day | null }>(null);
  const tell = useEffectEvent(() => {
    const hasMoved = before.current?.id === addedId && before.current.day !== day;
    before.current = { id: addedId, day };
    if (!hasMoved || !added || day === null || days.includes(day)) return;
    showNotification({ message: `"${titleOf(added, settings.title)}" is on ${formatDay(day, 'long')}.`, type: 'info' });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each move is told once
  useEffect(() => tell(), [addedId, day]);
}
