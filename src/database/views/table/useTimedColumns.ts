import { useMemo } from 'react';
import { useStore } from 'zustand';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { compileTimeTest, editedDateConfigOf } from '../../engine/dates/dates';
import { kindOf } from '../../engine/values/propertyTypes';
import { compileAccessor } from '../../engine/values/values';
import { useDatabaseSession } from '../../session/session';

/** Whether its values say if a date column shows times, and not its settings. */
function isOpenToTimes(property: SchemaProperty): boolean {
  if (kindOf(property.property_type) !== 'date') return false;
  const { config, needsTime } = editedDateConfigOf(property);
  return config.include_time && !needsTime;
}

/** The columns that show times, which need more room than days. */
export function useTimedColumns(): ReadonlySet<string> {
  const { schema, rows } = useDatabaseSession();
  const properties = useStore(schema, (state) => state.properties);
  const open = useMemo(() => properties.filter(isOpenToTimes), [properties]);
  const revision = useStore(rows, ({ columns }) => open.map(({ property_id }) => columns[property_id]).join());
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed value can be the first or last one with a time
  return useMemo(() => {
    const timed = properties.filter((property) => {
      const kind = kindOf(property.property_type);
      if (!open.includes(property))
        return kind === 'time' || (kind === 'date' && editedDateConfigOf(property).needsTime);
      const read = compileAccessor(property);
      const showsTime = compileTimeTest(property, ON_DEVICE);
      return rows.getRows().some((row) => showsTime(read(row)));
    });
    return new Set(timed.map(({ property_id }) => property_id));
  }, [properties, open, revision, rows]);
}
