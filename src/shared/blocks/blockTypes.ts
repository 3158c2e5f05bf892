import type { EditorBlock } from '../records';

/** How the menu that "/" opens shows a block. */
export interface MenuEntry {
  name: string;
  description: string;
  /** A short word that finds it too. */
  word: string;
}

/** What the blocks of one type are and can do. */
export interface BlockTraits {
  /**
   * Enter splits a line, and Backspace joins it with the one above. A framed text keeps Enter to itself, but takes in the
   * text of others; code does not. Without a text of its own, a block has a caption at most.
   */
  text: 'line' | 'framed' | 'code' | null;
  /** Where blocks that stand in it are shown: below its text, or wherever its component places them. */
  nested: 'below' | 'placed' | null;
  menu: MenuEntry | null;
  /** A block that is there already can be turned into it. */
  isOfferedInstead?: boolean;
  /** A list item, which can be indented. */
  item?: 'bullet' | 'number' | 'to-do';
  /** Where one writes on instead of in the block itself: in the blocks that it holds, or in the line below it. */
  caret?: 'inside' | 'below';
  isColorable?: boolean;
  /** It shows what is at an address. */
  isMedia?: boolean;
  /** What a new one holds; an empty text when left out. */
  fields?: Partial<EditorBlock>;
}

export const EMPTY_TEXT = [{ text: '' }];

const LINE = { text: 'line', nested: 'below', isOfferedInstead: true, isColorable: true } as const;
const ITEM = { ...LINE, nested: 'placed' } as const;
const FRAMED = { ...LINE, text: 'framed' } as const;
const FIGURE = { text: null, nested: null, menu: null } as const;
const MEDIA = { ...FIGURE, isMedia: true } as const;
const CONTAINER = { text: null, nested: 'placed', caret: 'inside', menu: null } as const;

export const inMenu = (name: string, description: string, word: string): MenuEntry => ({ name, description, word });

/** Every type of block, in the order of the menu. */
export const BLOCK_TYPES = {
  paragraph: { ...LINE, menu: inMenu('Text', 'Just start writing with plain text.', 'text') },
  'heading-1': { ...LINE, menu: inMenu('Heading 1', 'Big section heading.', 'h1') },
  'heading-2': { ...LINE, menu: inMenu('Heading 2', 'Medium section heading.', 'h2') },
  'heading-3': { ...LINE, menu: inMenu('Heading 3', 'Small section heading.', 'h3') },
  'bulleted-list': { ...ITEM, item: 'bullet', menu: inMenu('Bulleted List', 'Create a simple bulleted list.', 'ul') },
  'numbered-list': {
    ...ITEM,
    item: 'number',
    menu: inMenu('Numbered List', 'Create a list with numbering.', 'ol'),
  },
  to_do: {
    ...LINE,
    item: 'to-do',
    fields: { properties: { checked: false }, children: EMPTY_TEXT },
    menu: inMenu('To-do list', 'Track tasks with a checklist.', 'todo'),
  },
  toggle: {
    ...FRAMED,
    fields: { properties: { isOpen: false }, children: EMPTY_TEXT },
    menu: inMenu('Toggle List', 'Toggles can hide and show content.', 'toggle'),
  },
  code: { text: 'code', nested: null, isOfferedInstead: true, menu: inMenu('Code', 'Capture a code snippet.', 'code') },
  callout: {
    ...FRAMED,
    fields: { properties: { icon: '💡' }, children: EMPTY_TEXT },
    menu: inMenu('Callout', 'Make writing stand out.', 'callout'),
  },
  quote: { ...FRAMED, menu: null },
  divider: {
    ...FIGURE,
    caret: 'below',
    fields: {},
    isOfferedInstead: true,
    menu: inMenu('Divider', 'Visual divider between content.', 'div'),
  },
  image: { ...MEDIA, menu: inMenu('Image', 'Upload or embed an image.', 'img') },
  file: {
    ...MEDIA,
    fields: { url: '', properties: {}, children: EMPTY_TEXT },
    menu: inMenu('File', 'Attach a file, such as a zip, PDF or document.', 'file'),
  },
  embed: { ...MEDIA, menu: inMenu('Embed', 'Embed a link.', 'embed') },
  audio: MEDIA,
  video: MEDIA,
  table: FIGURE,
  table_of_contents: { ...FIGURE, caret: 'below' },
  column_list: CONTAINER,
  column: CONTAINER,
  database: {
    ...FIGURE,
    fields: { properties: { title: 'New database', _needsSetup: true }, children: [] },
    menu: inMenu('Database - Inline', 'Create an inline database.', 'db'),
  },
  /** A database that belongs to another page. */
  database_embed: FIGURE,
  page_link: {
    ...FIGURE,
    fields: { properties: { page_id: null, title: '' }, children: [] },
    menu: inMenu('Page Link', 'Embed a link to another page.', 'link'),
  },
  /** Links to the web, from imports. */
  bookmark: FIGURE,
  link_preview: FIGURE,
  synced_block: {
    ...CONTAINER,
    fields: { properties: { synced_from: null } },
    menu: inMenu('Synced Block', 'Create a block that syncs across pages.', 'sync'),
  },
} satisfies Record<string, BlockTraits>;

export type BlockType = keyof typeof BLOCK_TYPES;

/** The types that the menu offers. */
export type MenuBlockType = {
  [Type in BlockType]: (typeof BLOCK_TYPES)[Type]['menu'] extends null ? never : Type;
}[BlockType];

export const isBlockType = (type: string): type is BlockType => Object.hasOwn(BLOCK_TYPES, type);

/** A newer version or another program may write others: those show the blocks in them, or else their words. */
const UNKNOWN: BlockTraits = { text: null, nested: 'placed', menu: null };

export const traitsOf = (type: string): BlockTraits => (isBlockType(type) ? BLOCK_TYPES[type] : UNKNOWN);
