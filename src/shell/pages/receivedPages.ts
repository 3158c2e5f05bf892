import { registerAccountCache } from '../../core/accountCaches';
import { findOpenPage } from '../../data/pages/openPages';
import { toPageSummary } from '../../data/pages/pageSummary';
import { readCover, withoutFlatCover } from '../../shared/coverRules';
import { asRecord } from '../../shared/json';
import { keepUnchanged } from '../../shared/keepUnchanged';
import { findPageIcon } from '../../shared/pageIcons';
import type { PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';
import { getLastOpenedAt, markPageOpenedLocally } from './pageMarks';
import { insertByPosition } from './pageOrder';
import { hasUnsavedChanges, withUnsavedChanges } from './unsavedChanges';

/** Moves a page's title, icon and cover to the fields that screens read; returns the same object if they are there. */
export function normalizePage(received: PageRecord): PageRecord {
  const title = extractTitle(received);
  const icon = findPageIcon(received);
  const cover = readCover(received);
  const isComplete = Boolean(received.metadata && received.properties);
  if (isComplete && !cover && received.title === title && received.icon === icon) return received;
  return {
    ...withoutFlatCover(received),
    title,
    icon,
    metadata: { ...received.metadata, ...(icon !== null && { icon }), ...(cover && { cover }) },
    properties: asRecord(received.properties),
  };
}

/** The latest server copy of each page, and the server copy that each stored page was derived from. */
const latest = new Map<string, PageRecord>();
const sources = new WeakMap<PageRecord, PageRecord>();

registerAccountCache(() => latest.clear());

/** A response can be older than a change that is already known. */
function pickLatest(page: PageRecord): PageRecord {
  const known = latest.get(page.id);
  if (known === page) return page;
  if (known && Date.parse(known.updated_at) > Date.parse(page.updated_at)) return known;
  latest.set(page.id, page);
  return page;
}

/** A server response, plus the pages added and minus those removed locally while it was in flight. */
export function withLaterChanges(
  answer: readonly PageRecord[],
  atStart: readonly PageRecord[],
  now: readonly PageRecord[],
): readonly PageRecord[] {
  if (now === atStart) return answer;
  const idsOf = (pages: readonly PageRecord[]) => new Set(pages.map(({ id }) => id));
  const [started, held, answered] = [idsOf(atStart), idsOf(now), idsOf(answer)];
  const stays = ({ id }: PageRecord) => held.has(id) || !started.has(id);
  const added = now.filter(({ id }) => !started.has(id) && !answered.has(id));
  return insertByPosition(answer.filter(stays), added);
}

const withLastOpening = (page: PageRecord, known: PageRecord): PageRecord =>
  markPageOpenedLocally(page, new Date(getLastOpenedAt(known)).toISOString());

/** The server's copy of a page as it is listed. The last opening may be known here alone. */
function receivePage(held: PageRecord | undefined, received: PageRecord): PageRecord {
  if (held && sources.get(held) === received) return withUnsavedChanges(held);
  const page = normalizePage(toPageSummary(received));
  return withOpenFields(withUnsavedChanges(held ? withLastOpening(page, held) : page));
}

/** The listed page with the fields of the open one, which has what is not saved yet. Its place is known here. */
export function withOpenFields(listed: PageRecord): PageRecord {
  const open = findOpenPage(listed.id);
  if (!open) return listed;
  const { title, icon, cover, metadata, properties, updated_at } = normalizePage(open);
  const page = { ...listed, title, icon, cover, metadata, properties, updated_at };
  return withLastOpening(page, listed);
}

/** The server's pages in its order, reusing the previous objects where nothing changed. */
export function receivePages(
  pages: readonly PageRecord[],
  byId: ReadonlyMap<string, PageRecord>,
  answer: readonly PageRecord[],
): readonly PageRecord[] {
  const received = answer.map(pickLatest);
  const merged = keepUnchanged(
    pages,
    received.map((page) => receivePage(byId.get(page.id), page)),
  );
  merged.forEach((page, index) => {
    const source = received[index];
    // What a local change still hides of the copy must show the next time.
    if (source && !hasUnsavedChanges(page.id)) sources.set(page, source);
  });
  return merged;
}
