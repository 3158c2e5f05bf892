import { isBlockContentEmpty, normalizeBlockContent } from '../../shared/blockContent';
import { mergePageCover } from '../../shared/coverRules';
import { asRecord, isPlainRecord } from '../../shared/json';
import type { EditorBlock, PageRecord } from '../../shared/records';
import { getLastOpenedAt, markPageOpenedLocally } from './pageMarks';

/** A page's block list, from the list itself or its JSON text. */
export function parsePageContent(content: unknown): EditorBlock[] {
  if (Array.isArray(content)) return content;
  if (typeof content !== 'string') return [];
  const text = content.trim();
  if (text === '' || text === '[]') return [];
  try {
    if (Array.isArray(JSON.parse(text))) return normalizeBlockContent(text);
  } catch {
    // Not JSON: the text itself is what somebody wrote.
  }
  return normalizeBlockContent([{ type: 'paragraph', children: [{ text }] }]);
}

const KEPT_ANSWERS = 50;
const answers = new Map<string, boolean>();

/** A cache: parsing long content is slow, and the same content is parsed repeatedly. */
function isContentMeaningful(content: unknown): boolean {
  if (typeof content !== 'string') return !isBlockContentEmpty(parsePageContent(content));
  const known = answers.get(content);
  if (known !== undefined) return known;
  const answer = !isBlockContentEmpty(parsePageContent(content));
  const [oldest] = answers.keys();
  if (answers.size >= KEPT_ANSWERS && oldest !== undefined) answers.delete(oldest);
  answers.set(content, answer);
  return answer;
}

/** Whether a copy of a page brings text with it. Where two copies meet, one without text never replaces one with it. */
export function isPageContentMeaningful(page: PageRecord | null | undefined): boolean {
  if (!page) return false;
  const { properties } = page;
  if ('content' in page) return isContentMeaningful(page.content);
  if (isPlainRecord(properties) && 'content' in properties) return isContentMeaningful(properties.content);
  return isContentMeaningful(page.children);
}

/** The ids of all pages below a page. */
export function collectDescendantIds(pages: readonly PageRecord[], rootId: string): Set<string> {
  const childrenOf = new Map<string, string[]>();
  for (const { id, parent_id } of pages) {
    if (!parent_id) continue;
    const siblings = childrenOf.get(parent_id);
    if (siblings) siblings.push(id);
    else childrenOf.set(parent_id, [id]);
  }
  const found = new Set<string>();
  const open = [...(childrenOf.get(rootId) ?? [])];
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (!id || found.has(id)) continue;
    found.add(id);
    open.push(...(childrenOf.get(id) ?? []));
  }
  return found;
}

const editedAt = (page: PageRecord) =>
  Date.parse(page.updated_at || String(asRecord(page).last_edited_time ?? '')) || 0;

const isNewer = (incoming: PageRecord, existing: PageRecord) => editedAt(incoming) > editedAt(existing);

/** The copy to show of two that are not merged: text first, then the later edit. */
export function pickNewerPageVersion<Page extends PageRecord | null | undefined>(existing: Page, incoming: Page): Page {
  if (!existing || !incoming) return existing ?? incoming;
  const hasText = isPageContentMeaningful(incoming);
  if (hasText !== isPageContentMeaningful(existing)) return hasText ? incoming : existing;
  return isNewer(incoming, existing) ? incoming : existing;
}

/** Two copies of a page as one: the incoming one, without losing text, cover or last opening of the existing one. */
export function mergePageVersions(existing: PageRecord | null | undefined, incoming: PageRecord): PageRecord {
  if (!existing) return incoming;
  const isTextIncoming = isPageContentMeaningful(incoming);
  const isTextExisting = isPageContentMeaningful(existing);
  const keepsText = isTextExisting && !(isTextIncoming && isNewer(incoming, existing));
  const source = keepsText ? existing : incoming;

  const merged: PageRecord = {
    ...existing,
    ...incoming,
    properties: { ...existing.properties, ...incoming.properties },
  };
  if ('content' in source) merged.content = source.content;
  if ('children' in source) merged.children = source.children;
  if (isPlainRecord(source.properties) && 'content' in source.properties) {
    merged.properties.content = source.properties.content;
  }
  const openedAt = getLastOpenedAt(existing);
  const covered = mergePageCover(merged, existing);
  return openedAt > getLastOpenedAt(covered)
    ? markPageOpenedLocally(covered, new Date(openedAt).toISOString())
    : covered;
}
