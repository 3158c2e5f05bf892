import { isPlainRecord } from '../shared/json';
import { toPlainText } from '../shared/plainText';
import { flattenSearchText, normalizeSearchText, type SearchablePage, searchTextsOf } from './searchText';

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

/** The text of the property that holds the query, else of the first one that holds any. */
function pickPropertySearchText(properties: unknown, query: string): string {
  if (!isPlainRecord(properties)) return '';
  const texts = Object.values(properties).map((value) => flattenSearchText(value).trim());
  const found = query ? texts.find((text) => toPlainText(text).includes(query)) : undefined;
  return found ?? texts.find((text) => text !== '') ?? '';
}

function getSearchResultTypeLabel(type: string | undefined): string {
  if (type === 'database') return 'Database';
  return type === 'database_row' ? 'Database row' : 'Page';
}

/** 0 for the title itself, 1 for its beginning, 2 for a part of it, 3 for anything else in the page. */
function rankPageSearchResult(label: string, query: string): 0 | 1 | 2 | 3 {
  const title = toPlainText(label);
  if (title === query) return 0;
  if (title.startsWith(query)) return 1;
  return title.includes(query) ? 2 : 3;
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
  const sought = normalizeSearchText(query);
  if (!sought) return [];
  const apps = UNIVERSAL_SEARCH_APP_ENTRIES.filter(({ label, description, keywords }) =>
    [label, description, ...keywords].some((text) => toPlainText(text).includes(sought)),
  ).map(({ keywords: _keywords, ...entry }): UniversalSearchResult => ({ ...entry, group: 'Apps' }));

  // Only as many of each rank as can be shown are kept, in the order in which they came.
  const ranks: UniversalSearchResult[][] = [[], [], [], []];
  const seen = new Set<string>();
  for (const page of [...pages, ...workspaceResults]) {
    const { title, all } = searchTextsOf(page);
    if (!page.id || !all.includes(sought) || seen.has(page.id)) continue;
    seen.add(page.id);
    const label = title || pickPropertySearchText(page.properties, sought) || 'Untitled';
    const rank = ranks[rankPageSearchResult(label, sought)];
    if (!rank || rank.length >= limit) continue;
    rank.push({ id: `page:${page.id}`, group: 'Pages', label, description: getSearchResultTypeLabel(page.type), page });
  }
  return [...apps, ...ranks.flat()].slice(0, limit);
}
