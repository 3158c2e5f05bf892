export interface SlashCommandItem {
  id: string;
  name: string;
  description: string;
  /** A block type, or the kind of a page action. */
  type: string;
  action?: string;
  /** Aliases; typing finds an item by the first. */
  command: readonly string[];
}

function item(
  id: string,
  name: string,
  description: string,
  type: string,
  command: string,
  action?: string,
): SlashCommandItem {
  return { id, name, description, type, command: command.split(' '), ...(action && { action }) };
}

export const slashCommandItems: readonly SlashCommandItem[] = [
  item('text', 'Text', 'Just start writing with plain text.', 'paragraph', 'text p'),
  item('heading-1', 'Heading 1', 'Big section heading.', 'heading-1', 'h1 heading1'),
  item('heading-2', 'Heading 2', 'Medium section heading.', 'heading-2', 'h2 heading2'),
  item('heading-3', 'Heading 3', 'Small section heading.', 'heading-3', 'h3 heading3'),
  item('bulleted-list', 'Bulleted List', 'Create a simple bulleted list.', 'bulleted-list', 'ul bullet list'),
  item('numbered-list', 'Numbered List', 'Create a list with numbering.', 'numbered-list', 'ol number ordered'),
  item('to-do', 'To-do list', 'Track tasks with a checklist.', 'to_do', 'todo checklist'),
  item('toggle', 'Toggle List', 'Toggles can hide and show content.', 'toggle', 'toggle collapsible'),
  item('code', 'Code', 'Capture a code snippet.', 'code', 'code snippet'),
  item('callout', 'Callout', 'Make writing stand out.', 'callout', 'callout box note'),
  item('divider', 'Divider', 'Visual divider between content.', 'divider', 'div divider hr'),
  item('image', 'Image', 'Upload or embed an image.', 'image', 'img image picture'),
  item(
    'file',
    'File',
    'Attach a file, such as a zip, PDF or document.',
    'file',
    'file attach attachment upload zip pdf',
  ),
  item('embed', 'Embed', 'Embed a link.', 'embed', 'embed link'),
  item('database', 'Database - Inline', 'Create an inline database.', 'database', 'db database table'),
  item(
    'database_page',
    'Database - Full Page',
    'Create a new page with a database.',
    'database',
    'dbpage fullpage',
    'create_page',
  ),
  item('templates', 'Templates', 'Browse templates to get started.', 'template_gallery', 'template templates'),
  item('ai-ask', 'Ask AI', 'Use a custom instruction.', 'ai_ask', 'ai ask custom', 'ai_ask'),
  item(
    'ai-summary',
    'Summarize with AI',
    'Insert a short AI summary of this page.',
    'ai_summary',
    'ai summarize summary',
    'ai_summarize_page',
  ),
  item(
    'ai-continue',
    'Continue writing',
    'Let AI draft the next section.',
    'ai_continue',
    'continue write draft',
    'ai_continue_writing',
  ),
  item(
    'ai-improve',
    'Improve writing',
    'Polish the current page copy.',
    'ai_improve',
    'improve rewrite polish',
    'ai_improve_writing',
  ),
  item(
    'ai-actions',
    'Find action items',
    'Turn decisions into to-dos.',
    'ai_actions',
    'actions tasks todos',
    'ai_extract_action_items',
  ),
  item(
    'ai-outline',
    'Create outline',
    'Generate a structured outline.',
    'ai_outline',
    'outline plan structure',
    'ai_create_outline',
  ),
  item(
    'ai-questions',
    'Find open questions',
    'Surface gaps and decisions.',
    'ai_questions',
    'questions risks decisions',
    'ai_find_questions',
  ),
  item('page-link', 'Page Link', 'Embed a link to another page.', 'page_link', 'link pagelink page'),
  item('synced-block', 'Synced Block', 'Create a block that syncs across pages.', 'synced_block', 'sync synced'),
];

/** The types that a block's menu offers to turn it into. */
const TURN_INTO_IDS = [
  ...['text', 'heading-1', 'heading-2', 'heading-3', 'bulleted-list', 'numbered-list', 'to-do', 'toggle'],
  ...['code', 'callout', 'divider'],
];
export const turnIntoItems = slashCommandItems.filter(({ id }) => TURN_INTO_IDS.includes(id));

export function filterSlashCommands(items: readonly SlashCommandItem[], query: unknown): SlashCommandItem[] {
  const wanted = typeof query === 'string' ? query.replace(/^\/|\n$/g, '').toLowerCase() : '';
  const matches = items.filter(({ name, command, description }) =>
    [name, command[0] ?? '', description].some((text) => text.toLowerCase().includes(wanted)),
  );
  // "/emb" and Enter must give the embed, not the image, whose description has that word too.
  const isNamed = ({ name }: SlashCommandItem) => Number(name.toLowerCase().startsWith(wanted));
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
  if (nextText.startsWith('/') && nextText !== previousText) {
    return { type: isMenuOpen ? 'update' : 'open', query: nextText.slice(1) };
  }
  return isMenuOpen ? { type: 'close' } : null;
}
