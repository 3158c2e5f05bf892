import type { ComponentType } from 'react';
import { lookupTable } from '../../../../shared/objects';
import type { TypeWithSettings } from '../../../engine/values/propertyTypes';
import { ButtonSettings } from './ButtonSettings';
import { DateSettings } from './DateSettings';
import { FormulaSettings } from './FormulaSettings';
import { OptionSettings } from './OptionSettings';
import { RelationSettings } from './RelationSettings';
import { RollupSettings } from './RollupSettings';
import { NumberSettings, PlaceSettings, UniqueIdSettings } from './SimpleSettings';
import type { SectionProps } from './sectionProps';

/** The settings section of each type that has one. */
export const SETTINGS_SECTIONS = lookupTable<TypeWithSettings, ComponentType<SectionProps>>({
  select: OptionSettings,
  multi_select: OptionSettings,
  status: OptionSettings,
  number: NumberSettings,
  button: ButtonSettings,
  unique_id: UniqueIdSettings,
  place: PlaceSettings,
  date: DateSettings,
  created_time: DateSettings,
  last_edited_time: DateSettings,
  formula: FormulaSettings,
  relation: RelationSettings,
  rollup: RollupSettings,
});
