/*
 * Builds the first settings of a property by looking up its type in a table of functions and
 * calling the one found. A type without an entry yields undefined there, which the spread turns
 * into an empty record.
 */
import type { JsonRecord, PropertyType } from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';
import { getDefaultDateConfig } from '../dates/dates';
import { getDefaultNumberConfig } from '../values/format';
import { getDefaultOptions } from '../values/options';
import type { TypeWithSettings } from '../values/propertyTypes';
import { normalizeRelationConfig } from '../values/relations';
import { getDefaultPlaceConfig } from '../values/values';
import { getDefaultButtonConfig } from './buttons';
import { getDefaultUniqueIdConfig } from './rows';

const none = () => ({});

const FIRST_SETTINGS = lookupTable<TypeWithSettings, () => object>({
  number: getDefaultNumberConfig,
  button: getDefaultButtonConfig,
  unique_id: getDefaultUniqueIdConfig,
  place: getDefaultPlaceConfig,
  // Made anew on each call, so two properties never share one options array.
  select: () => ({ options: [] }),
  multi_select: () => ({ options: [] }),
  status: () => ({ options: getDefaultOptions('status') }),
  date: getDefaultDateConfig,
  created_time: none,
  last_edited_time: none,
  formula: none,
  relation: () => normalizeRelationConfig({}),
  rollup: none,
});

/** The settings that a new property starts with, wherever it is made. */
export const getDefaultPropertyConfig = (type: PropertyType): JsonRecord => ({ ...FIRST_SETTINGS[type]?.() });
