import { useSyncExternalStore } from 'react';
import { onEachMinute } from '../../../kit/useMinutes';
import type { DateConfig } from '../../../shared/databaseTypes';
import { formatShownDate } from '../../engine/values/format';

const never = () => () => {};

/** The text of a date, which another day may change where it tells how far the date is. */
export const useShownDate = (value: unknown, config: DateConfig): string =>
  useSyncExternalStore(config.date_format === 'relative' ? onEachMinute : never, () => formatShownDate(value, config));
