/*
 * Pure functions behind the prompt editors: they rename, add and remove entries, compare two sets,
 * edit the preset list, and convert JSON fields to and from text. They return new records and
 * arrays and leave their input untouched, which lets the editors use the results as React state.
 * The comparison and its counterpart work as a pair: one finds what changed between two sets, the
 * other applies that to a third.
 */
import { differences } from '../../data/autosave/useUnsavedForm';
import { PRESETS_KEY, type PromptOverrides, type PromptPreset } from '../../shared/promptOverrides';

/**
 * These entries have editors of their own, so they are not listed as routes and no route may take
 * their names.
 */
const RESERVED_KEYS = ['base', PRESETS_KEY];
const NEW_ROUTE = 'route.name';

export const routeKeysOf = (overrides: PromptOverrides): string[] =>
  Object.keys(overrides)
    .filter((key) => !RESERVED_KEYS.includes(key))
    .sort();

/**
 * The new entry stands before the spread, so an existing "route.name" keeps its text. A second add
 * before the first is renamed therefore changes nothing.
 */
export const addRoute = (overrides: PromptOverrides): PromptOverrides => ({ [NEW_ROUTE]: '', ...overrides });

export const removeKey = (record: PromptOverrides, key: string): PromptOverrides =>
  Object.fromEntries(Object.entries(record).filter(([other]) => other !== key));

export interface OverrideChanges {
  changed: PromptOverrides;
  /**
   * Removed keys need a list of their own, because a missing entry in changed means that it was
   * left alone.
   */
  removed: string[];
}

export const findChanges = (before: PromptOverrides, after: PromptOverrides): OverrideChanges => ({
  changed: differences(after, before),
  removed: Object.keys(before).filter((key) => !Object.hasOwn(after, key)),
});

/**
 * Keys are dropped first and changes laid on top, so entries named in neither part keep the value
 * of the given set.
 */
export const withChanges = (overrides: PromptOverrides, { changed, removed }: OverrideChanges): PromptOverrides => ({
  ...removed.reduce(removeKey, overrides),
  ...changed,
});

/** Null when the name is empty or belongs to another entry, whose text it would replace. */
export function renameRoute(overrides: PromptOverrides, from: string, to: string): PromptOverrides | null {
  // An unchanged name is accepted; without this line the check below would find the entry itself
  // and refuse it.
  if (to === from) return overrides;
  if (!to || RESERVED_KEYS.includes(to) || Object.hasOwn(overrides, to)) return null;
  // The entry moves to the end of the record, which does not show, since routes are listed in
  // sorted order.
  return { ...removeKey(overrides, from), [to]: overrides[from] };
}

export function seedDefaultPresets(): PromptPreset[] {
  const instructions = {
    Polish: 'Polish the draft for clarity, grammar, tone and professionalism.',
    Concise: 'Tighten the wording and keep the meaning.',
    Formal: 'Rewrite the draft in a formal, professional tone.',
    Casual: 'Rewrite the draft in a friendly, natural tone.',
    Clarify: 'Improve clarity and structure, and split long sentences.',
    Friendly: 'Make the draft warmer and more personable while it stays professional.',
    Shorten: 'Make the draft shorter and keep its key points.',
    Expand: 'Add more detail and helpful context.',
  };
  // The key comes from the label, so "Polish" gets the key "polish". The first entry is the
  // default, and the others carry no default flag at all.
  return Object.entries(instructions).map(([label, instruction], index) => ({
    key: label.toLowerCase(),
    label,
    instruction,
    constraints: {},
    ...(index === 0 && { default: true }),
  }));
}

export const EMPTY_PRESET: PromptPreset = { key: '', label: '', instruction: '', constraints: {}, default: false };

/**
 * Sets the flag on every preset, so choosing one clears the one before and at most one default
 * remains.
 */
export const setDefaultPreset = (presets: readonly PromptPreset[], index: number): PromptPreset[] =>
  presets.map((preset, at) => ({ ...preset, default: at === index }));

function copyOf(preset: PromptPreset): PromptPreset {
  // An empty key stays empty instead of becoming "-copy". The preset "polish" labelled "Polish"
  // gives "polish-copy" and "Polish (Copy)"; the copy is never the default, or there could be two.
  const { key, label } = preset;
  return { ...preset, key: key && `${key}-copy`, label: label ? `${label} (Copy)` : 'Copy', default: false };
}

export const duplicatePreset = (presets: readonly PromptPreset[], index: number): PromptPreset[] =>
  presets.flatMap((preset, at) => (at === index ? [preset, copyOf(preset)] : [preset]));

/** What a JSON field holds: null when it does not parse, and no value when it is blank. */
export function parseJsonField(text: string): { value: unknown } | null {
  // The bare word undefined counts as blank too, although it is not valid JSON.
  if (['', 'undefined'].includes(text.trim())) return { value: undefined };
  try {
    // The wrapper keeps the JSON text null, which gives { value: null }, apart from text that
    // failed to parse.
    return { value: JSON.parse(text) };
  } catch {
    return null;
  }
}

/**
 * JSON.stringify gives undefined for an undefined value, so an unset field shows as empty text.
 */
export const prettyJson = (value: unknown): string => JSON.stringify(value, null, 2) ?? '';
