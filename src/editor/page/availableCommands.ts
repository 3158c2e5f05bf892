import { type SlashCommandItem, slashCommandItems } from '../model/slashCommands';
import type { EditorSlots } from './EditorContext';

const BUILT_IN = new Set([
  ...['paragraph', 'heading-1', 'heading-2', 'heading-3', 'bulleted-list', 'numbered-list', 'to_do', 'toggle'],
  ...['code', 'callout', 'divider'],
]);
const PAGE_ACTIONS = new Set(['template_gallery']);

/** The name under which a command that makes no block is carried out; null for a block type. */
export function commandActionOf({ action, type }: SlashCommandItem): string | null {
  return action ?? (PAGE_ACTIONS.has(type) ? type : null);
}

/** The menu's entries that something stands behind. */
export function availableCommands(slots: EditorSlots, isNested: boolean): SlashCommandItem[] {
  return slashCommandItems.filter((item) => {
    // A new database is made on the page itself, not inside another of its blocks.
    if (item.type === 'database' && isNested) return false;
    const action = commandActionOf(item);
    if (action !== null) return slots.commands?.[action] !== undefined;
    if (item.type === 'database') return slots.renderDatabase !== undefined;
    return BUILT_IN.has(item.type) || slots.renderBlock?.[item.type] !== undefined;
  });
}
