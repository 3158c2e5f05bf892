import type { JsonRecord, PropertyType, SelectOption } from '../../../shared/databaseTypes';
import { randomSuffix } from '../../../shared/ids';
import { isRecord } from '../../../shared/objects';
import { DEFAULT_STATUS_OPTIONS, normalizeOptionName, OPTION_COLOR_NAMES, OPTION_TEXT_COLORS } from './presentation';

/** The letters and digits of a name, everything between them as one "_". */
export function slugify(name: string): string {
  return normalizeOptionName(name)
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '');
}

export function buildOptionId(name: string, index: number): string {
  return `option_${slugify(name) || index + 1}`;
}

export function normalizeSelectOption(option: unknown, index: number, defaultColor = 'default'): SelectOption {
  const stored = isRecord(option) ? option : { name: option };
  const name = stored.name === null || stored.name === undefined ? '' : String(stored.name).trim();
  return {
    ...stored,
    id: stored.id ? String(stored.id) : buildOptionId(name, index),
    name,
    color: stored.color ? String(stored.color) : defaultColor,
  };
}

/** The named options of a stored list. */
export function normalizeSelectOptions(options: unknown, defaultColor = 'default'): SelectOption[] {
  if (!Array.isArray(options)) return [];
  const named = options
    .map((option, index) => normalizeSelectOption(option, index, defaultColor))
    .filter((option) => option.name !== '');
  return named.map((option, index) => withOwnId(option, named.slice(0, index), index));
}

/** "C#" and "C++" are two options, though the same id is made from both names. */
function withOwnId(option: SelectOption, others: readonly SelectOption[], index: number): SelectOption {
  const isTaken = (id: string) => others.some((other) => other.id === id);
  if (!isTaken(option.id) || option.id !== buildOptionId(option.name, index)) return option;
  let number = index + 1;
  while (isTaken(`${option.id}_${number}`)) number += 1;
  return { ...option, id: `${option.id}_${number}` };
}

/** The ids of the statuses that a new database starts with. */
const FIRST_STATUS_IDS = new Set<unknown>(['not-started', 'planning', 'in-progress', 'cancelled', 'done']);
const MADE_ID = new RegExp(`^(?:option_\\w+|${DEFAULT_STATUS_OPTIONS.map(({ id }) => id).join('|')})$`);

/**
 * Whether a stored key is an id that was made for an option. Without its option it means nothing any more; any other
 * unknown key is a name from an import or an earlier type, and is shown.
 */
export const isOptionId = (key: unknown, type?: PropertyType): boolean =>
  (typeof key === 'string' && MADE_ID.test(key)) || (type === 'status' && FIRST_STATUS_IDS.has(key));

interface KnownOption {
  id?: unknown;
  name?: unknown;
  value?: unknown;
  earlier_names?: unknown;
}
type KeysOf = (option: KnownOption) => unknown[];
export type FindOption<Option = JsonRecord> = (key: unknown) => Option | undefined;

// Cells store an id as text, also one that is a number.
const idsOf: KeysOf = ({ id }) => (id ? [id, String(id)] : []);
const nameOf: KeysOf = ({ name }) => [name];
/** What rows still call an option that was made from their texts, or has got another name since. */
const earlierNamesOf: KeysOf = ({ value, earlier_names: names }) => [value, ...(Array.isArray(names) ? names : [])];

/** An option that has a key of an earlier kind wins over all that have it of a later one; else the first one wins. */
function compileFinder<Option extends KnownOption>(options: readonly Option[], kinds: KeysOf[]): FindOption<Option> {
  // Most properties that a filter or a sort prepares are never looked up.
  let index: Map<unknown, Option> | undefined;
  const build = () => {
    const built = new Map<unknown, Option>();
    for (const keysOf of kinds) {
      for (const option of options) {
        for (const key of keysOf(option)) {
          if (key !== null && key !== undefined && key !== '' && !built.has(key)) built.set(key, option);
        }
      }
    }
    return built;
  };
  return (key) => {
    index ??= build();
    return index.get(key);
  };
}

/** Finds the option that a stored value means. What once meant an option stays with it, whoever has its name now. */
export const compileStoredOptionFinder = <Option extends KnownOption>(options: readonly Option[]) =>
  compileFinder(options, [idsOf, earlierNamesOf, nameOf]);

/** Finds the option that a typed text names, in any letter case. It never holds an id. */
export function compileTextOptionFinder<Option extends KnownOption>(options: readonly Option[]): FindOption<Option> {
  const findExact = compileFinder(options, [nameOf]);
  const find = compileFinder(
    options,
    [nameOf, earlierNamesOf].map((keysOf) => (option) => keysOf(option).map(nameKey)),
  );
  return (text) => findExact(text) ?? find(nameKey(text));
}

/** Finds the option that somebody names now in a rule, or chose there by its id. */
export function compileNamedOptionFinder<Option extends KnownOption>(options: readonly Option[]): FindOption<Option> {
  const findById = compileFinder(options, [idsOf]);
  const findByText = compileTextOptionFinder(options);
  return (key) => findById(key) ?? findByText(key);
}

/** The first option of that name, whatever its letter case. */
export function findOptionByName<Option>(options: readonly Option[] | null | undefined, name: unknown): Option | null {
  const wanted = nameKey(name);
  if (wanted === '') return null;
  return options?.find((option) => isRecord(option) && nameKey(option.name) === wanted) ?? null;
}

/**
 * The names by which an option can be known: its own, and those that it had before and no other one has now. Statuses can
 * be renamed before they are first stored, so theirs count from the start.
 */
export function namesOfOption(id: unknown, options: readonly SelectOption[]): string[] {
  const option = options.find((one) => one.id === id);
  if (!option) return [];
  const firstName = DEFAULT_STATUS_OPTIONS.find((one) => one.id === id)?.name;
  const earlier = [...(firstName ? [firstName] : []), ...(option.earlier_names ?? [])];
  return [option.name, ...earlier.filter((name) => !findOptionByName(options, name))];
}

function nameKey(name: unknown): string {
  return name === null || name === undefined ? '' : normalizeOptionName(String(name));
}

/** Whether a property's settings list the option itself, and not just another one of its name. */
export const hasOption = ({ options }: JsonRecord, { id }: SelectOption): boolean =>
  normalizeSelectOptions(options).some((option) => option.id === id);

const NEW_OPTION_COLORS = OPTION_COLOR_NAMES.filter((color) => color !== 'default');

export function nextOptionColor(options: readonly SelectOption[]): string {
  return NEW_OPTION_COLORS[options.length % NEW_OPTION_COLORS.length] ?? 'gray';
}

export function addSelectOption(options: unknown, option: unknown, defaultColor = 'default'): SelectOption[] {
  const list = normalizeSelectOptions(options, defaultColor);
  const added = normalizeSelectOption(option, list.length, defaultColor);
  if (added.name === '' || findOptionByName(list, added.name)) return list;
  // Rows may still hold the id of a deleted option, so an id is never made twice.
  const hasOwnId = isRecord(option) && Boolean(option.id);
  return [...list, hasOwnId ? added : { ...added, id: `${added.id}_${randomSuffix(6)}` }];
}

export function moveSelectOption(options: unknown, from: number, to: number, defaultColor = 'default'): SelectOption[] {
  return moveItem(normalizeSelectOptions(options, defaultColor), from, to);
}

/** The list with one item at another place; the same list when either place lies outside it. */
export function moveItem<Item>(list: Item[], from: number, to: number): Item[] {
  if (from === to || !(from in list) || !(to in list)) return list;
  const moved = [...list];
  moved.splice(to, 0, ...moved.splice(from, 1));
  return moved;
}

export function removeSelectOption(options: unknown, optionId: string, defaultColor = 'default'): SelectOption[] {
  return normalizeSelectOptions(options, defaultColor).filter((option) => option.id !== optionId);
}

/** The options that a new property of the type starts with. */
export function getDefaultOptions(type: PropertyType): SelectOption[] {
  return type === 'status' ? normalizeSelectOptions(DEFAULT_STATUS_OPTIONS) : [];
}

/** What is wrong with a list of options, as messages; empty when nothing is. */
export function validateSelectOptions(options: unknown): string[] {
  const names = Array.isArray(options) ? options.map((option) => normalizeSelectOption(option, 0).name) : [];
  const messages = names.includes('') ? ['Options cannot be empty'] : [];
  const seen = new Set<string>();
  for (const name of names) {
    const key = normalizeOptionName(name);
    if (key !== '' && seen.has(key)) messages.push(`Duplicate option: ${name}`);
    seen.add(key);
  }
  return messages;
}

/** The strong color of an option; a color that is not one of ours stands for itself. */
export function getOptionTextColor(color: string | null | undefined): string | null {
  return color ? (OPTION_TEXT_COLORS[color] ?? color) : null;
}
