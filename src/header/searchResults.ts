import { toPlainText, toTypedText } from '../shared/plainText';
import { shownTextsOf } from '../shared/shownTexts';
import { rankTitle } from '../shared/titleSearch';
import { type SearchablePage, searchTextsOf } from './searchText';

interface AppEntry {
  id: string;
  label: string;
  description: string;
  path: string;
  keywords: readonly string[];
}

/** The app's own screens, in the order in which they are listed. */
export const UNIVERSAL_SEARCH_APP_ENTRIES: readonly AppEntry[] = [
  {
    id: 'app:dashboard',
    label: 'Dashboard',
    description: 'Workspace overview and activity',
    path: '/dashboard',
    keywords: ['home', 'overview', 'workspace', 'stats'],
  },
  {
    id: 'app:talvodocs',
    label: 'TalvoDocs',
    description: 'Pages, databases, imports, and documents',
    path: '/talvodocs',
    keywords: ['docs', 'documents', 'pages', 'database', 'launch'],
  },
  {
    id: 'app:imports',
    label: 'Imports',
    description: 'Review Notion import progress and history',
    path: '/imports',
    keywords: ['import', 'notion', 'upload', 'history', 'progress'],
  },
  {
    id: 'app:ai-chat',
    label: 'AI Chat',
    description: 'Ask questions and work with AI sessions',
    path: '/ai-chat',
    keywords: ['assistant', 'chat', 'ai', 'model'],
  },
  {
    id: 'app:settings',
    label: 'Settings',
    description: 'Account, models, keys, and preferences',
    path: '/settings',
    keywords: ['account', 'models', 'api keys', 'preferences'],
  },
  {
    id: 'app:trash',
    label: 'Trash',
    description: 'Recover or permanently delete items',
    path: '/trash',
    keywords: ['deleted', 'restore', 'archive'],
  },
];

export type UniversalSearchResult =
  | { id: string; group: 'Apps'; label: string; description: string; path: string }
  | { id: string; group: 'Pages'; label: string; description: string; page: SearchablePage };

/** The value that holds the query, else the first one. */
function pickValue(properties: unknown, query: string): string | undefined {
  const texts = shownTextsOf(properties).filter((text) => text.trim() !== '');
  return texts.find((text) => toPlainText(text).includes(query)) ?? texts[0];
}

function getSearchResultTypeLabel(type: string | undefined): string {
  if (type === 'database') return 'Database';
  return type === 'database_row' ? 'Database row' : 'Page';
}

interface SearchOptions {
  limit?: number;
  /** What the server found; pages held here win over its copies. */
  workspaceResults?: readonly SearchablePage[];
}

export function buildUniversalSearchResults(
  query: string,
  pages: readonly SearchablePage[],
  { limit = 12, workspaceResults = [] }: SearchOptions = {},
): UniversalSearchResult[] {
  const sought = toPlainText(query.trim());
  const typed = toTypedText(query.trim());
  if (!sought) return [];
  const apps = UNIVERSAL_SEARCH_APP_ENTRIES.filter(({ label, description, keywords }) =>
    [label, description, ...keywords].some((text) => toPlainText(text).includes(sought)),
  ).map(({ keywords: _keywords, ...entry }): UniversalSearchResult => ({ ...entry, group: 'Apps' }));

  const labelOf = (page: SearchablePage) =>
    searchTextsOf(page).title || pickValue(page.properties, sought) || 'Untitled';
  const toResult = (page: SearchablePage): UniversalSearchResult => {
    const description = getSearchResultTypeLabel(page.type);
    return { id: `page:${page.id}`, group: 'Pages', label: labelOf(page), description, page };
  };
  // Only as many of each rank as can be shown are kept, in the order in which they came: first those that have the query as
  // it was typed, then those in which the accents differ.
  const ranks: UniversalSearchResult[][] = Array.from({ length: 10 }, () => []);
  const add = (page: SearchablePage, isTypedInValue: boolean) => {
    const label = labelOf(page);
    const rank = rankTitle(toPlainText(label), sought);
    const isTyped = rank < 4 ? toTypedText(label).includes(typed) : isTypedInValue;
    const results = ranks[2 * rank + (isTyped ? 0 : 1)];
    if (results && results.length < limit) results.push(toResult(page));
  };
  /** They are called like the query by their type alone. */
  const ofType: SearchablePage[] = [];
  const seen = new Set<string>();
  const found = new Set(workspaceResults.map(({ id }) => id));
  for (const page of pages) {
    if (!page.id || seen.has(page.id)) continue;
    const texts = searchTextsOf(page);
    if (texts.plain.includes(sought)) add(page, texts.typed.includes(typed));
    else if (!found.has(page.id) && page.type?.includes(sought)) ofType.push(page);
    else continue;
    seen.add(page.id);
  }
  // The server has looked through whole texts, and tells those first that have the query as it was typed.
  for (const page of workspaceResults) if (!seen.has(page.id)) add(page, true);
  return [...apps, ...ranks.flat(), ...ofType.slice(0, limit).map(toResult)].slice(0, limit);
}
