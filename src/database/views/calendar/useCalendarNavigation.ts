import { useStore } from 'zustand';
import { today } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';
import { type CalendarSettings, stepPeriod } from './calendarDays';

/** The day that the database's calendars show, and the way to another period. */
export function useCalendarNavigation(settings: CalendarSettings) {
  const { views } = useDatabaseSession();
  const currentDay = useStore(views, (state) => state.calendarDay) ?? today();
  const navigateCalendar = (direction: 'prev' | 'next' | 'today') =>
    views.setState({
      calendarDay: direction === 'today' ? null : stepPeriod(currentDay, direction === 'next' ? 1 : -1, settings),
    });
  return { currentDay, navigateCalendar };
}
