import { useCallback } from 'react';
import { useStore } from 'zustand';
import { today } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';
import { buildCalendarDays, type CalendarSettings, stepPeriod } from './calendarDays';

/** The day that the database's calendars show, and the way to another period. */
export function useCalendarNavigation(settings: CalendarSettings) {
  const { views } = useDatabaseSession();
  const currentDate = useStore(views, (state) => state.calendarDay) ?? today();
  const navigateCalendar = (direction: 'prev' | 'next' | 'today') =>
    views.setState({
      calendarDay: direction === 'today' ? null : stepPeriod(currentDate, direction === 'next' ? 1 : -1, settings),
    });
  const generateCalendarDays = useCallback(() => buildCalendarDays(currentDate, settings), [currentDate, settings]);
  return { currentDate, navigateCalendar, generateCalendarDays };
}
