import { z } from 'zod';
import { RECURRENCE_PRESETS, RECURRENCE_UNITS, REMINDER_OFFSETS } from '../../../src/database/engine/dates/dates';

/** More would not be read. */
export const MOST_GUESSES = 10;

/** A task as it was understood, on the user's own clock. The model's answer and the client's copy are checked with it. */
export const taskReadingSchema = z.object({
  title: z.string().trim().min(1).max(2000).describe('What is to be done, without words for date, priority or repeat'),
  notes: z.string().max(10_000).nullish(),
  due: z.iso
    .datetime({ local: true })
    .nullish()
    .describe('Local time as YYYY-MM-DDTHH:MM, without a zone; with seconds only for a time that is counted from now'),
  end: z.iso
    .datetime({ local: true })
    .nullish()
    .describe('When it ends, in the form of `due`, if the sentence says so'),
  priority: z.enum(['High', 'Medium', 'Low']).nullish(),
  reminder: z.enum(REMINDER_OFFSETS).nullish(),
  repeat: z
    .object({
      preset: z.enum(RECURRENCE_PRESETS),
      days_of_week: z.array(z.int().min(0).max(6)).nullish().describe('For weekly_on_days; 0 is Sunday'),
      days_of_month: z.array(z.int().min(1).max(31)).nullish().describe('For twice_monthly'),
      interval: z.int().min(1).max(999).nullish().describe('For custom'),
      unit: z.enum(RECURRENCE_UNITS).nullish().describe('For custom'),
      until: z.iso.date().nullish().describe('The last day of the series, as YYYY-MM-DD'),
    })
    .nullish(),
  ambiguities: z
    .array(z.string().max(500))
    .max(MOST_GUESSES)
    .default([])
    .describe('One sentence for each guess that was made'),
});

export type TaskReading = z.infer<typeof taskReadingSchema>;
export type TaskRepeat = NonNullable<TaskReading['repeat']>;

/** A wall time in the form of `due`. Its seconds count, or "in 1 minute" could be due at once. */
export const toDueText = (wallTime: number): string =>
  new Date(wallTime).toISOString().slice(0, 19).replace(/:00$/, '');
