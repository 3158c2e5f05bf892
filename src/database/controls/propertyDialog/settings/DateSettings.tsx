/*
 * Renders the settings of a property that shows dates: format, time and time zone, and for the
 * type `date` also the default reminder and repeat. The stored settings are normalized once per
 * render, and the fields read from that copy. Edits go back through one function that merges a
 * patch, normalizes the result and calls onChange. The repeat fields work with shorter keys, which
 * are prefixed before they join the other settings.
 */
import { useId } from 'react';
import { RECURRENCE_END_OPTIONS, RECURRENCE_PRESET_OPTIONS, REMINDER_OPTIONS } from '../../../../shared/dateChoices';
import { RecurrenceEndFields, RecurrenceFields, type RecurrenceLabels } from '../../../cells/dates/RecurrenceFields';
import { normalizeDateConfig } from '../../../engine/dates/dates';
import { CheckField, choicesOf, FieldRow, Hint, SelectField } from '../../forms/fields';
import styles from '../propertyDialog.module.css';
import type { SectionProps } from './sectionProps';

const FORMATS = choicesOf({
  relative: 'Relative (e.g., 2 days ago)',
  full: 'Full (e.g., January 1, 2024)',
  month_day_year: 'MM/DD/YYYY',
  day_month_year: 'DD/MM/YYYY',
  year_month_day: 'YYYY-MM-DD',
});
const ZONES = choicesOf({ local: 'Local timezone', UTC: 'UTC' });

/**
 * The first and the second group of repeat fields share this one set of labels.
 */
const LABELS: RecurrenceLabels = {
  monthDays: 'Days of month',
  firstDay: 'First day of month',
  secondDay: 'Second day of month',
  weekdays: 'Repeat weekdays',
  weekdayGroup: 'Repeat weekdays',
  interval: 'Repeat every',
  unit: 'Interval unit',
  endDate: 'End date',
  endCount: 'Occurrences',
};

/** The repeat fields use short keys; a property stores them as `recurrence_<key>`. */
const asRecurrenceKeys = (values: object) =>
  Object.fromEntries(Object.entries(values).map(([key, value]) => [`recurrence_${key}`, value]));

export function DateSettings({ type, config: stored, onChange }: SectionProps) {
  const id = useId();
  const config = normalizeDateConfig(stored);
  // Patches are merged at the top level of the full settings, so a field passes just the keys it
  // changes and the others survive.
  const change = (patch: object) => onChange(normalizeDateConfig({ ...config, ...patch }));
  // Builds the value and the handler that a select needs for one setting, to be spread into it.
  // The key is limited to settings whose value is a plain choice; include_time and the repeat
  // details have handlers of their own.
  const select = (key: 'date_format' | 'timezone' | 'reminder' | 'recurrence' | 'recurrence_end_type') => ({
    value: config[key],
    // The brackets make the key a variable: select('timezone') with "UTC" yields the patch {
    // timezone: 'UTC' }.
    onValueChange: (value: string) => change({ [key]: value }),
  });
  // When a row was made or edited needs no reminder and does not repeat.
  const isPlanned = type === 'date';
  // The repeat block appears once a preset other than 'none' is chosen, and the hint on 9:00 AM
  // needs a reminder without a time. Details such as { interval: 2 } are stored as {
  // recurrence_interval: 2 }, the same key that is read back into `details`. How the repeat ends
  // is written both by the select, under its full key, and by the end fields, through the prefix.
  return (
    <>
      <SelectField label="Date Format" options={FORMATS} {...select('date_format')} />
      <CheckField
        label="Include time"
        checked={config.include_time}
        onChange={(include_time) => change({ include_time })}
      />
      <SelectField label="Timezone" options={ZONES} {...select('timezone')} />
      {isPlanned && (
        <FieldRow>
          <SelectField label="Default reminder" options={REMINDER_OPTIONS} {...select('reminder')} />
          <SelectField label="Default repeat" options={RECURRENCE_PRESET_OPTIONS} {...select('recurrence')} />
        </FieldRow>
      )}
      {isPlanned && config.reminder !== 'none' && !config.include_time && (
        <Hint>Days without a time remind as if they began at 9:00 AM. Each date can have an hour of its own.</Hint>
      )}
      {isPlanned && config.recurrence !== 'none' && (
        <div className={styles.repeat}>
          <RecurrenceFields
            id={id}
            labels={LABELS}
            preset={config.recurrence}
            details={{
              days_of_month: config.recurrence_days_of_month,
              days_of_week: config.recurrence_days_of_week,
              interval: config.recurrence_interval,
              unit: config.recurrence_unit,
            }}
            onChange={(details) => change(asRecurrenceKeys(details))}
          />
          <SelectField label="Repeat ends" options={RECURRENCE_END_OPTIONS} {...select('recurrence_end_type')} />
          <RecurrenceEndFields
            id={id}
            labels={LABELS}
            end={{
              end_type: config.recurrence_end_type,
              end_date: config.recurrence_end_date,
              end_count: config.recurrence_end_count,
            }}
            onChange={(end) => change(asRecurrenceKeys(end))}
          />
        </div>
      )}
    </>
  );
}
