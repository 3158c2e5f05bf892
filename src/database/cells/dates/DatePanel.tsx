/*
 * Lays out the controls for one date draft: calendar, time, text, reminders and repeats. The draft
 * belongs to the parent, and an edit goes back to it as a new draft through onChange, so the
 * controls stay in step by reading the same props. This component itself keeps just the month on
 * view and the open repeat menu. The start is turned into a day number and a clock time of the
 * configured zone to be shown, and into a Date again when one of them is picked.
 */
import { useState } from 'react';
import { cx } from '../../../kit';
import type { DateConfig } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { zoneOfConfig } from '../../engine/dates/dates';
import { DateTextField } from './DateTextField';
import {
  clockTimeOf,
  type DateDraft,
  wallDayOf,
  withClockTime,
  withDay,
  withRecurrence,
  withSchedules,
} from './dateDraft';
import styles from './dates.module.css';
import { MonthCalendar } from './MonthCalendar';
import { ReminderSection } from './ReminderSection';
import { type RepeatMenu, RepeatSection } from './RepeatSection';
import { TimePicker } from './TimePicker';

interface DatePanelProps {
  /** The other fields' ids begin with it. */
  id: string;
  inputId: string;
  draft: DateDraft;
  config: DateConfig;
  /**
   * Touches the reminders alone: they then get a config without the time, while the calendar, the
   * time picker and the text field keep theirs.
   */
  isTimeOptional: boolean;
  value: unknown;
  onChange: (draft: DateDraft) => void;
  showReminder: boolean;
  showRecurrence: boolean;
  inputRef: (input: HTMLInputElement | null) => void;
}

/**
 * Any setting but UTC is shown as the zone that the device reports; the fixed text stands in when
 * it reports none.
 */
function timeZoneName(config: DateConfig): string {
  if (config.timezone === 'UTC') return 'UTC';
  return Intl.DateTimeFormat().resolvedOptions().timeZone || 'Device time zone';
}

export function DatePanel(props: DatePanelProps) {
  const { id, inputId, draft, config, value, onChange, showReminder, showRecurrence } = props;
  const zone = zoneOfConfig(config, ON_DEVICE);
  const selectedDay = wallDayOf(draft.start, zone);
  const today = wallDayOf(new Date(), zone) ?? 0;

  const [shown, setShown] = useState({ month: selectedDay ?? today, selectedDay });
  // Setting state while rendering makes React render again at once, before the old month is
  // painted. Paging leaves selectedDay as it was, so the view stays where the user went, while a
  // date typed in the text field brings up its month. A cleared date keeps the month on view.
  // Storing the new selectedDay in the same step is what ends the repetition.
  if (shown.selectedDay !== selectedDay) setShown({ month: selectedDay ?? shown.month, selectedDay });
  const [openMenu, setOpenMenu] = useState<RepeatMenu>(null);

  // Replaces the start alone: reminders and repeat settings stay in the draft that is passed on,
  // also when Clear gives null.
  const setStart = (start: Date | null) => onChange({ ...draft, start });
  const pickDay = (day: number) => {
    // Needed besides the check above: pressing Today when today is already selected changes no
    // selected day, and another month would stay on view.
    setShown((now) => ({ ...now, month: day }));
    setStart(withDay(draft.start, day, config));
  };

  return (
    <div className={cx(styles.panelContent, config.include_time && 'has-time')}>
      <div className={styles.pickers}>
        <MonthCalendar
          month={shown.month}
          onMonthChange={(month) => setShown((now) => ({ ...now, month }))}
          selectedDay={selectedDay}
          today={today}
          onSelect={pickDay}
        />
        {config.include_time && (
          <TimePicker
            time={clockTimeOf(draft.start, zone)}
            onChange={(time) => draft.start && setStart(withClockTime(draft.start, time, zone))}
          />
        )}
      </div>
      <div className={styles.footer}>
        <DateTextField
          inputRef={props.inputRef}
          id={inputId}
          date={draft.start}
          config={config}
          onChange={setStart}
          describedBy={config.include_time ? `${id}-timezone` : undefined}
        />
        {config.include_time && (
          <p id={`${id}-timezone`} className={styles.hint}>
            Time zone: {timeZoneName(config)}
          </p>
        )}
        {showReminder && (
          <ReminderSection
            id={id}
            schedules={draft.schedules}
            value={value}
            config={{ ...config, include_time: config.include_time && !props.isTimeOptional }}
            onChange={(schedules) => onChange(withSchedules(draft, schedules))}
          />
        )}
        {showRecurrence && (
          <RepeatSection
            id={id}
            draft={draft}
            config={config}
            openMenu={openMenu}
            onOpenMenu={setOpenMenu}
            onPreset={(preset) => {
              setOpenMenu(null);
              onChange(withRecurrence(draft, preset, value, config));
            }}
            onChange={(patch) => onChange({ ...draft, ...patch })}
          />
        )}
        <div className={styles.buttons}>
          <button type="button" className={cx(styles.button, styles.accent)} onClick={() => setStart(null)}>
            Clear
          </button>
          <button type="button" className={cx(styles.button, styles.accent)} onClick={() => pickDay(today)}>
            Today
          </button>
        </div>
      </div>
    </div>
  );
}
