import { useCallback } from 'react';
import { useStore } from 'zustand';
import { useDatabaseSession } from '../../session/session';
import { useToday } from '../shared/useToday';
import { buildCalendarDays, type CalendarSettings, stepPeriod } from './calendarDays';

/** The day that the database's calendars show, and the way to another period. */
export function useCalendarNavigation(settings: CalendarSettings) {
  const { views } = useDatabaseSession();
  const today = useToday();
  const currentDate = useStore(views, (state) => state.calendarDay) ?? today;
  const navigateCalendar = (direction: 'prev' | 'next' | 'today') => {
    const day = direction === 'today' ? today : stepPeriod(currentDate, direction === 'next' ? 1 : -1, settings);
    // Whoever has come back to today stays with it, also after midnight.
    views.setState({ calendarDay: day === today ? null : day });
  };
  const generateCalendarDays = useCallback(() => buildCalendarDays(currentDate, settings), [currentDate, settings]);
  return { currentDate, navigateCalendar, generateCalendarDays };
}
