/** What the names in an export say: which file is a page or a database, and what lies below what. */
import { posix } from 'node:path';
import { groupBy } from '../../../../src/shared/objects';
import { findOwners } from './sharedFolders';
import { titleKey } from './titleKey';
import { ArchiveError, type ZipEntry } from './zip';

/** A page, a database or a row's page. Ids are those of the export: 32 hex digits. */
export interface OutlineItem {
  id: string;
  /** From the file's name, where it is cut and has lost its punctuation. */
  name: string;
  /** The folder that its files lie in, and that their links start from. */
  folder: string;
  parentId: string | null;
  page?: ZipEntry;
  csv?: ZipEntry;
}

const collator = new Intl.Collator(undefined, { numeric: true });
export const compareNames = (a: OutlineItem, b: OutlineItem): number => collator.compare(a.name, b.name);

export interface Outline {
  /** Parents before their children. */
  items: Map<string, OutlineItem>;
  attachments: Map<string, ZipEntry>;
}

const DOCUMENT = /^(.*?) ?([0-9a-f]{32})(_all)?\.(md|html|csv)$/;
const EXPORT_FOLDER = /^(?:[^/]*_)?Export(?:Block)?-[^/]*\//i;

const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')));

function sortEntries(entries: readonly ZipEntry[]): Outline {
  const items = new Map<string, OutlineItem>();
  const attachments = new Map<string, ZipEntry>();
  const topNames = new Set(entries.flatMap(({ path }) => (path.includes('/') ? [] : (DOCUMENT.exec(path)?.[1] ?? []))));
  const contents = new Set<string>();
  const counts = new Map<string, number>();
  /** Which of the different files of one name it is, from 1; null for the same file once more. */
  const countNamesake = (name: string, { size, checksum }: ZipEntry): number | null => {
    const content = `${name}/${size}/${checksum}`;
    if (contents.has(content)) return null;
    contents.add(content);
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return count;
  };
  const isOfPage = (folder: string) => topNames.has(folder.replace(/(?: [0-9a-f]{32}| \w{4}-\w{4})?\/$/, ''));
  for (const entry of entries) {
    // Each part of an export has a top folder of its own, but a page can be named like one.
    const path = entry.path.replace(EXPORT_FOLDER, (folder) => (isOfPage(folder) ? folder : ''));
    const [, name = '', exportedId, isWhole = '', extension] = DOCUMENT.exec(posix.basename(path)) ?? [];
    const count = countNamesake(exportedId ? `${exportedId}${isWhole}.${extension}` : path, entry);
    if (!count) continue;
    if (!exportedId) {
      // A folder of its own, as no other name is sure to be free.
      attachments.set(count === 1 ? path : posix.join(folderOf(path), `:${count}`, posix.basename(path)), entry);
      continue;
    }
    const id = count === 1 ? exportedId : `${exportedId}:${count}`;
    const item = items.get(id) ?? { id, name, folder: folderOf(path), parentId: null };
    items.set(id, item);
    if (extension !== 'csv') item.page ??= entry;
    // The plain CSV is the filtered view.
    else if (isWhole || !item.csv) item.csv = entry;
  }
  return { items, attachments };
}

/** The folder that all items lie in, such as that of the only teamspace. */
function sharedFolder(items: Iterable<OutlineItem>): string {
  let shared: string | undefined;
  for (const { folder } of items) {
    shared ??= folder;
    while (shared !== '' && !`${folder}/`.startsWith(`${shared}/`)) shared = folderOf(shared);
  }
  return shared ?? '';
}

/** Folders carry their page's id in older exports, its title in newer ones, and the id's ends where titles repeat. */
function folderNames({ id, name }: OutlineItem): string[] {
  const names = [`${name} ${id.slice(0, 4)}-${id.slice(-4)}`, name.trim(), name.replace(/[. ]+$/, '')];
  // A title of punctuation alone leaves a name that would stand for the page's own folder, or the one above.
  return names.filter((folder) => !/^\.{0,2}$/.test(folder));
}

function findParents(items: Map<string, OutlineItem>, top: string): void {
  const usedFolders = new Set([...items.values()].map(({ folder }) => folder));
  const owners = new Map<string, OutlineItem>();
  const claims = new Map<string, OutlineItem[]>();
  for (const item of items.values()) {
    const paths = folderNames(item).map((name) => posix.join(item.folder, name));
    const own = paths.slice(0, usedFolders.has(paths[0] ?? '') ? 1 : undefined);
    for (const path of new Set(own.filter((folder) => usedFolders.has(folder)))) {
      if (!claims.get(path)?.push(item)) claims.set(path, [item]);
    }
    for (const path of own) if (!owners.has(path) || item.csv) owners.set(path, item);
  }
  // A folder's name can have lost other punctuation than its page's.
  const withFolder = new Set([...claims.values()].flat());
  const looseOwners = groupBy(
    [...items.values()].filter((item) => !withFolder.has(item)),
    ({ folder, name }) => `${folder}/${titleKey(name)}`,
  );
  const shared = new Map(
    [...claims].filter(([, siblings]) => siblings.length > 1).map(([path, siblings]) => [path, findOwners(siblings)]),
  );

  const ownerOf = (folder: string): string | null => {
    if (folder === top || folder === '') return null;
    const [, name = posix.basename(folder), id] = /^(.*?) ?([0-9a-f]{32})$/.exec(posix.basename(folder)) ?? [];
    const named = id ? items.get(id) : undefined;
    const alike = (!id && looseOwners.get(`${folderOf(folder)}/${titleKey(name)}`)) || [];
    const byName = owners.get(folder) ?? (alike.length === 1 ? alike[0] : undefined);
    const owner = named?.folder === folderOf(folder) ? named : byName;
    if (owner) return owner.id;
    // A folder without a page, such as one of several teamspaces, becomes a page.
    const made = { id: id && !named ? id : `folder:${folder}`, name, folder: folderOf(folder), parentId: null };
    items.set(made.id, made);
    owners.set(folder, made);
    return made.id;
  };
  // Items added on the way are visited too.
  for (const item of items.values()) item.parentId = shared.get(item.folder)?.(item)?.id ?? ownerOf(item.folder);
}

export function readOutline(entries: readonly ZipEntry[]): Outline {
  const { items, attachments } = sortEntries(entries);
  if (items.size === 0) {
    throw new ArchiveError('This archive is not a Notion export: it holds no exported page or database.');
  }
  const top = sharedFolder(items.values());
  // The sitemap lies above the pages, or beside those at the top.
  const sitemaps = new Set(['', folderOf(top), top].map((folder) => posix.join(folder, 'index.html')));
  // Each part of an export has one.
  for (const path of attachments.keys()) {
    if (sitemaps.has(path.replace(/(?<=^|\/):\d+\/(?=[^/]+$)/, ''))) attachments.delete(path);
  }
  findParents(items, top);
  const ordered = [...items.values()].sort((a, b) => a.folder.length - b.folder.length);
  return { items: new Map(ordered.map((item) => [item.id, item])), attachments };
}

/** The id of the export's page that an address names, wherever it says that the page lies. */
export function linkedId(href: string): string | null {
  // A file's name can hold "#" and "?", which exporters do not encode.
  const path = /^.*?[0-9a-f]{32}(?:_all)?\.(?:md|html|csv)(?=$|[?#])/s.exec(href)?.[0] ?? href.replace(/[?#].*$/s, '');
  const isOutside = /^[a-z][a-z0-9+.-]*:/i.test(path) && !/^https?:\/\/[^/]*\bnotion\.(?:so|site|com)\//i.test(path);
  return isOutside ? null : (/([0-9a-f]{32})(?:_all)?(?:\.(?:md|html|csv))?$/.exec(path)?.[1] ?? null);
}

/** The attachment that a link in this folder names. A name can hold percent signs, so it is decoded exactly once. */
export function linkedPath(href: string, folder: string): string {
  const decoded = href.replace(/(?:%[0-9a-f]{2})+/gi, (codes) =>
    Buffer.from(codes.replaceAll('%', ''), 'hex').toString(),
  );
  return posix.join(folder, decoded).normalize('NFC');
}
