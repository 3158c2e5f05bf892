import { useEffect, useRef, useState } from 'react';
import type { JsonRecord, PropertyValue, SchemaProperty, SelectOption } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import {
  addSelectOption,
  findOptionByName,
  moveSelectOption,
  nextOptionColor,
  normalizeSelectOptions,
  removeSelectOption,
} from '../../engine/values/options';
import { kindOf } from '../../engine/values/propertyTypes';
import { resolveSelectOptions, selectOptionMatches, storedOptionsOf, toggleOption } from './optionValues';

export interface OptionHost {
  property: SchemaProperty;
  value: PropertyValue;
  /** Stores what was chosen: an option or null, for a multi-select the list of options. */
  onUpdate?: (value: PropertyValue) => unknown;
  databaseId?: string | null;
  /**
   * Stores the property's settings, and names the option that they add; false when that failed. Without it or a
   * database, options are not managed.
   */
  onPropertyConfigUpdate?: ((propertyId: string, config: JsonRecord, added?: SelectOption) => unknown) | null;
}

/** The options of a property with what a person does to them. A change counts at once; storing it follows. */
export function useOptionList(host: OptionHost) {
  const { property, databaseId, onPropertyConfigUpdate } = host;
  const propertyId = property.property_id;
  const stored = storedOptionsOf(property);
  const [held, setHeld] = useState(() => ({ propertyId, stored, options: normalizeSelectOptions(stored) }));
  if (held.propertyId !== propertyId || held.stored !== stored) {
    setHeld({ propertyId, stored, options: normalizeSelectOptions(stored) });
  }

  // Quick changes build on one another, whether or not the screen was drawn in between.
  const latest = useRef({ host, options: held.options });
  useEffect(() => {
    latest.current = { host, options: held.options };
  });

  const isMultiple = kindOf(property.property_type) === 'options';
  const canManageOptions = Boolean(databaseId && propertyId && onPropertyConfigUpdate);

  /** False when the list could not be stored; the host has told the user. */
  const saveOptionList = async (changed: readonly SelectOption[], added?: SelectOption): Promise<boolean> => {
    const options = normalizeSelectOptions(changed);
    latest.current.options = options;
    setHeld((now) => ({ ...now, options }));
    if (!canManageOptions) return true;
    // Send the other settings too: the receiver may replace the whole record.
    const config = { ...(property.property_config ?? property.config), options };
    return (await onPropertyConfigUpdate?.(propertyId, config, added)) !== false;
  };

  const manage = async (failure: string, work: () => Promise<unknown>) => {
    try {
      await work();
    } catch (error) {
      logger.error(`❌ NotionPropertyRenderer - ${failure}:`, error);
    }
  };

  const choose = (option: JsonRecord) => {
    const { value, onUpdate } = latest.current.host;
    onUpdate?.(isMultiple ? toggleOption(resolveSelectOptions(value, latest.current.options), option) : option);
  };

  /** The id of an option that was never stored reads as an empty value, so the value holds its name instead. */
  const keepByName = (draft: { name: string; color: string }, known: readonly SelectOption[]) => {
    const { value, onUpdate } = latest.current.host;
    if (isMultiple)
      onUpdate?.([...resolveSelectOptions(value, known).filter(({ name }) => name !== draft.name), draft]);
    else if (!known.some((option) => selectOptionMatches(value, option))) onUpdate?.(draft);
  };

  return {
    options: held.options,
    isMultiple,
    canManageOptions,
    choose,
    clear: () => host.onUpdate?.(isMultiple ? [] : null),

    /** Chooses the option of that name, a new one if need be. */
    create(text: string) {
      const name = text.trim();
      if (!name) return;
      const { options } = latest.current;
      const draft = { name, color: nextOptionColor(options) };
      const extended = canManageOptions ? addSelectOption(options, draft) : options;
      if (extended.length > options.length) {
        void manage('Error updating property configuration', async () => {
          if (!(await saveOptionList(extended, extended.at(-1)))) keepByName(draft, options);
        });
      }
      const option = { ...(findOptionByName(extended, name) ?? draft) };
      const chosen = isMultiple ? resolveSelectOptions(latest.current.host.value, extended) : [];
      if (!chosen.some((entry) => entry.name === option.name)) choose(option);
    },

    move: (optionId: string, step: 1 | -1) =>
      manage('Error moving property option', () => {
        const from = latest.current.options.findIndex((option) => option.id === optionId);
        return saveOptionList(moveSelectOption(latest.current.options, from, from + step));
      }),

    recolor: (optionId: string, color: string) =>
      manage('Error updating option color', () =>
        saveOptionList(
          latest.current.options.map((option) => (option.id === optionId ? { ...option, color } : option)),
        ),
      ),

    remove: (option: SelectOption) =>
      manage('Error deleting property option', () =>
        saveOptionList(removeSelectOption(latest.current.options, option.id)),
      ),
  };
}

export type OptionList = ReturnType<typeof useOptionList>;
