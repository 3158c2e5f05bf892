import { useId } from 'react';
import { RecurrenceEndFields, RecurrenceFields, type RecurrenceLabels } from '../../../cells/dates/RecurrenceFields';
import { normalizeDateConfig } from '../../../engine/dates/dates';
import { RECURRENCE_PRESET_OPTIONS } from '../../../engine/dates/recurrence';
import { CheckField, choicesOf, FieldRow, SelectField } from '../../forms/fields';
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
const REMINDERS = choicesOf({
  none: 'None',
  at_time: 'At time of event',
  '5_minutes_before': '5 minutes before',
  '10_minutes_before': '10 minutes before',
  '15_minutes_before': '15 minutes before',
  '30_minutes_before': '30 minutes before',
  '1_hour_before': '1 hour before',
  '2_hours_before': '2 hours before',
  '1_day_before': '1 day before',
  '2_days_before': '2 days before',
  '1_week_before': '1 week before',
});
const ENDS = choicesOf({ never: 'Never', on_date: 'On date', after_count: 'After number of times' });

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

export function DateSettings({ config: stored, onChange }: SectionProps) {
  const id = useId();
  const config = normalizeDateConfig(stored);
  const change = (patch: object) => onChange(normalizeDateConfig({ ...config, ...patch }));
  const select = (key: 'date_format' | 'timezone' | 'reminder' | 'recurrence' | 'recurrence_end_type') => ({
    value: config[key],
    onValueChange: (value: string) => change({ [key]: value }),
  });
  return (
    <>
      <SelectField label="Date Format" options={FORMATS} {...select('date_format')} />
      <CheckField
        label="Include time"
        checked={config.include_time}
        onChange={(include_time) => change({ include_time })}
      />
      <SelectField label="Timezone" options={ZONES} {...select('timezone')} />
      <FieldRow>
        <SelectField label="Default reminder" options={REMINDERS} {...select('reminder')} />
        <SelectField label="Default repeat" options={RECURRENCE_PRESET_OPTIONS} {...select('recurrence')} />
      </FieldRow>
      {config.recurrence !== 'none' && (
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
          <SelectField label="Repeat ends" options={ENDS} {...select('recurrence_end_type')} />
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
