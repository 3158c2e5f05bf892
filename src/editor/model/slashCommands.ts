/*
 * Builds the slash menu's entries once at load, from the block types' traits and a fixed list of
 * page actions, and decides what typing does to the menu. An edit goes through the trigger
 * detection first, which yields a query without its slash; the filter then narrows and ranks the
 * entries for such a query. Both functions keep no state, so the caller has to say whether the
 * menu is open.
 */
import { BLOCK_TYPES, inMenu, type MenuBlockType, type MenuEntry, traitsOf } from '../../shared/blocks/blockTypes';
import type { PageAiOperation } from '../../shared/pageAiOperations';

/** What the menu does besides making blocks. */
export type PageAction = 'create_page' | 'template_gallery' | PageAiOperation;

export interface SlashCommandItem extends MenuEntry {
  id: MenuBlockType | PageAction;
}

const action = (id: PageAction, ...entry: Parameters<typeof inMenu>): SlashCommandItem => ({ id, ...inMenu(...entry) });

const PAGE_ACTIONS = [
  action('create_page', 'Database - Full Page', 'Create a new page with a database.', 'dbpage'),
  action('template_gallery', 'Templates', 'Browse templates to get started.', 'template'),
  action('ask_ai', 'Ask AI', 'Use a custom instruction.', 'ai'),
  action('summarize_page', 'Summarize with AI', 'Insert a short AI summary of this page.', 'ai'),
  action('continue_writing', 'Continue writing', 'Let AI draft the next section.', 'continue'),
  action('improve_writing', 'Improve writing', 'Polish the current page copy.', 'improve'),
  action('extract_action_items', 'Find action items', 'Turn decisions into to-dos.', 'actions'),
  action('create_outline', 'Create outline', 'Generate a structured outline.', 'outline'),
  action('find_questions', 'Find open questions', 'Surface gaps and decisions.', 'questions'),
];

const isInMenu = (type: string): type is MenuBlockType => traitsOf(type).menu !== null;
/**
 * The key order of the block type table becomes the menu order.
 */
const blockItems = Object.keys(BLOCK_TYPES)
  .filter(isInMenu)
  .map((id) => ({ id, ...BLOCK_TYPES[id].menu }));
/** What leads to other pages stands last. */
const firstLink = blockItems.findIndex(({ id }) => id === 'page_link');

/**
 * The block type `page_link` must have a menu entry: with an index of -1 the slices would put the
 * actions before the last block item instead.
 */
export const slashCommandItems: readonly SlashCommandItem[] = [
  ...blockItems.slice(0, firstLink),
  ...PAGE_ACTIONS,
  ...blockItems.slice(firstLink),
];

/** The types that a block's menu offers to turn it into. */
export const turnIntoItems = blockItems.filter(({ id }) => traitsOf(id).isOfferedInstead);

export function filterSlashCommands(items: readonly SlashCommandItem[], query: unknown): SlashCommandItem[] {
  // One leading slash and one final line break are dropped, so "/Emb\n" looks for "emb". Anything
  // but a string becomes an empty query, which matches every item.
  const wanted = typeof query === 'string' ? query.replace(/^\/|\n$/g, '').toLowerCase() : '';
  const matches = items.filter(({ name, word, description }) =>
    [name, word, description].some((text) => text.toLowerCase().includes(wanted)),
  );
  // "/emb" and Enter must give the embed, not the image, whose description has that word too.
  const isNamed = ({ name }: SlashCommandItem) => Number(name.toLowerCase().startsWith(wanted));
  // The sort is stable, so items of equal rank keep their menu order, and it reorders only the new
  // array from `filter`.
  return matches.sort((a, b) => isNamed(b) - isNamed(a));
}

export type SlashTrigger = { type: 'open' | 'update'; query: string } | { type: 'close' };

/** What an edit of a block's text means for the menu; null when nothing. */
export function detectSlashCommandTrigger({
  nextText,
  previousText,
  isMenuOpen,
}: {
  nextText: string;
  previousText: string;
  isMenuOpen: boolean;
}): SlashTrigger | null {
  // The slash must be the very first character: "/e" edited to "/em" in an open menu updates it
  // with "em", while "a/em" closes it.
  if (nextText.startsWith('/') && nextText !== previousText) {
    return { type: isMenuOpen ? 'update' : 'open', query: nextText.slice(1) };
  }
  return isMenuOpen ? { type: 'close' } : null;
}
