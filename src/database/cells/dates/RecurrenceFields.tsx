/*
 * Gives the extra fields that some repeats need, and the field for a repeat's end. The exported
 * components keep no state: they show the details they are given, and an edit goes to onChange as
 * a copy with one setting replaced, so the settings of the other repeats are kept. The pair of
 * month days is the exception, as it holds what was typed until the focus leaves it. Field ids are
 * built from the caller's id, which must therefore differ between two sets of fields on one page.
 */
import { type FocusEvent, useState } from 'react';
import { DraftField, wholeNumberWithin } from '../../../kit/DraftField';
import type { RecurrenceDetails, RecurrenceEnd } from '../../../shared/databaseTypes';
import { RECURRENCE_UNIT_OPTIONS, type RecurrencePreset } from '../../../shared/dateChoices';
import { DEFAULT_DAYS_OF_MONTH } from '../../engine/dates/dates';

import styles from './dates.module.css';
import { WeekdayToggles } from './WeekdayToggles';

/** The same fields stand in the date editor and in a date property's settings, under other names. */
export interface RecurrenceLabels {
  monthDays: string;
  /**
   * The two day fields share one visible label, so each needs a name of its own for screen
   * readers.
   */
  firstDay: string;
  secondDay: string;
  weekdays: string;
  weekdayGroup: string;
  interval: string;
  unit: string;
  endDate: string;
  endCount: string;
}

/**
 * Two rows can both be called "On days" because they belong to different presets and do not show
 * together.
 */
const EDITOR_LABELS: RecurrenceLabels = {
  monthDays: 'On days',
  firstDay: 'Day 1',
  secondDay: 'Day 2',
  weekdays: 'On days',
  weekdayGroup: 'Repeat weekdays',
  interval: 'Every',
  unit: 'Repeat unit',
  endDate: 'End date',
  endCount: 'Times',
};

interface RecurrenceFieldsProps {
  /** The field ids begin with it. */
  id: string;
  preset: RecurrencePreset;
  details: RecurrenceDetails;
  onChange: (details: RecurrenceDetails) => void;
  labels?: RecurrenceLabels;
}

/** What some repeats need to know besides their name: days of the month, weekdays, or a number of units. */
export function RecurrenceFields({ id, preset, details, onChange, labels = EDITOR_LABELS }: RecurrenceFieldsProps) {
  switch (preset) {
    case 'twice_monthly':
      return (
        <MonthDays
          id={id}
          days={details.days_of_month}
          onChange={(days_of_month) => onChange({ ...details, days_of_month })}
          labels={labels}
        />
      );
    case 'weekly_on_days':
      return (
        <div className={styles.row}>
          <span className={styles.rowLabel}>{labels.weekdays}</span>
          <WeekdayToggles
            label={labels.weekdayGroup}
            days={details.days_of_week}
            onChange={(days_of_week) => onChange({ ...details, days_of_week })}
          />
        </div>
      );
    case 'custom':
      return (
        <div className={styles.row}>
          <label className={styles.rowLabel} htmlFor={`${id}-recurrence-interval`}>
            {labels.interval}
          </label>
          <div className={styles.pair}>
            <DraftField
              id={`${id}-recurrence-interval`}
              className={styles.number}
              type="number"
              min={1}
              max={365}
              value={details.interval}
              parse={wholeNumberWithin(1)}
              onChange={(interval) => onChange({ ...details, interval })}
            />
            <select
              id={`${id}-recurrence-unit`}
              aria-label={labels.unit}
              value={details.unit}
              onChange={(event) => {
                // The event gives a plain string. Looking it up among the options returns it with
                // the type of a unit, and a text that is not in the list changes nothing.
                const chosen = RECURRENCE_UNIT_OPTIONS.find((option) => option.value === event.target.value);
                if (chosen) onChange({ ...details, unit: chosen.value });
              }}
            >
              {RECURRENCE_UNIT_OPTIONS.map((option) => (
                <option key={option.value} value={option.value}>
                  {option.label}
                </option>
              ))}
            </select>
          </div>
        </div>
      );
    // The other presets say everything by their name, so they add no row.
    default:
      return null;
  }
}

interface MonthDaysProps {
  id: string;
  days: readonly number[];
  onChange: (days: number[]) => void;
  labels: RecurrenceLabels;
}

/** Two days of the month. They are stored in order, but do not change places while one of them is being typed. */
function MonthDays({ id, days, onChange, labels }: MonthDaysProps) {
  // The pair in the order of the fields, which may differ from the stored order; null shows the
  // stored days again.
  const [typed, setTyped] = useState<readonly [number, number] | null>(null);
  const [first = 1, second = 15] = DEFAULT_DAYS_OF_MONTH;
  // Each day falls back by itself: a stored list of [20] shows 20 and the second default. The
  // defaults are only shown, and get stored when one of the fields is edited.
  const shown = typed ?? ([days[0] ?? first, days[1] ?? second] as const);

  const change = (pair: readonly [number, number]) => {
    setTyped(pair);
    // With 5 and 20 stored, typing 25 in the first field keeps 25 and 20 on view but reports [20,
    // 25]. Without the typed pair, the sorted list would come back and put 20 in the field being
    // edited. The copy is needed because sort works in place, and the comparison because sort
    // alone orders numbers as text, 10 before 9. Two equal days are both kept.
    onChange([...pair].sort((one, other) => one - other));
  };
  const onBlur = (event: FocusEvent<HTMLElement>) => {
    // Blur events bubble in React, so this also runs when the focus goes from one field to the
    // other; the pair must stay then. When the focus goes nowhere, relatedTarget is null, which
    // counts as outside, and the fields change to the stored order.
    if (!event.currentTarget.contains(event.relatedTarget)) setTyped(null);
  };
  const field = { type: 'number', min: 1, max: 31, className: styles.number, parse: wholeNumberWithin(1, 31) };

  return (
    <fieldset className={styles.row} onBlur={onBlur}>
      <span className={styles.rowLabel}>{labels.monthDays}</span>
      <div className={styles.pair}>
        <DraftField
          {...field}
          id={`${id}-recurrence-day-1`}
          aria-label={labels.firstDay}
          value={shown[0]}
          onChange={(day) => change([day, shown[1]])}
        />
        <DraftField
          {...field}
          id={`${id}-recurrence-day-2`}
          aria-label={labels.secondDay}
          value={shown[1]}
          onChange={(day) => change([shown[0], day])}
        />
      </div>
    </fieldset>
  );
}

interface RecurrenceEndFieldsProps {
  id: string;
  end: RecurrenceEnd;
  onChange: (end: RecurrenceEnd) => void;
  labels?: RecurrenceLabels;
}

/** The day or the number of times after which a repeat ends. */
export function RecurrenceEndFields({ id, end, onChange, labels = EDITOR_LABELS }: RecurrenceEndFieldsProps) {
  // A repeat without an end needs no field. Past this line, whatever is not on_date is treated as
  // a count.
  if (end.end_type === 'never') return null;
  // A chosen day is stored as its last second in UTC: 2024-03-31 becomes 2024-03-31T23:59:59.000Z.
  // The field shows the first ten characters of that text and makes no Date of it, so the same day
  // comes back in every device zone. Emptying the field stores null.
  const isOnDate = end.end_type === 'on_date';
  // The id follows the kind of end, so the label points to the field that is on view.
  const fieldId = `${id}-recurrence-end-${isOnDate ? 'date' : 'count'}`;
  return (
    <div className={styles.row}>
      <label className={styles.rowLabel} htmlFor={fieldId}>
        {isOnDate ? labels.endDate : labels.endCount}
      </label>
      {isOnDate ? (
        <input
          id={fieldId}
          type="date"
          className={styles.dateField}
          value={end.end_date?.slice(0, 10) ?? ''}
          onChange={({ target }) =>
            onChange({ ...end, end_date: target.value ? `${target.value}T23:59:59.000Z` : null })
          }
        />
      ) : (
        <DraftField
          id={fieldId}
          className={styles.number}
          type="number"
          min={1}
          value={end.end_count || 10}
          parse={wholeNumberWithin(1)}
          onChange={(end_count) => onChange({ ...end, end_count })}
        />
      )}
    </div>
  );
}
