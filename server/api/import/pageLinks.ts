import { posix } from 'node:path';
import { imageBlock, isSafeLink, newBlock } from '../../../src/shared/blockBuilders';
import type { MarkdownLinks } from '../../../src/shared/markdownBlocks';
import { buildPagePath } from '../../../src/shared/pagePaths';
import type { EditorBlock } from '../../../src/shared/records';
import { linkedId, linkedPath, type OutlineItem } from './archive/outline';
import type { Attachment, Attachments } from './attachments';
import type { ExportPlan } from './databases/findDatabases';

export interface PageLinks extends MarkdownLinks {
  /** The block that shows a database, or a view of one, by its id in the export. */
  database(id: string): EditorBlock | null;
  /** The stored address of a picture of the archive; an outside one as it is. */
  picture(href: string): string | null;
  nameOf(href: string): string;
  isInArchive(href: string): boolean;
  /** Words cannot link to a stored file, so the files that they named are shown below the text. */
  filesOfText(): EditorBlock[];
}

export interface LinkTargets {
  plan: ExportPlan;
  attachments: Attachments;
  /** The id here of a page of the export. */
  idOf(exportId: string): string;
}

export function attachmentBlock({ url, name, mimeType, entry, aspectRatio }: Attachment, label = name): EditorBlock {
  const properties = { sourceName: label, mimeType, source: 'import' };
  const [kind] = mimeType.split('/');
  if (kind === 'image') return { ...imageBlock(url, ''), properties: { ...properties, aspectRatio } };
  const children = [{ text: '' }];
  if (kind === 'audio' || kind === 'video') return newBlock(kind, { url, fileName: label, children, properties });
  return newBlock('file', { url, name: label, children, properties: { ...properties, size: entry.size } });
}

/** The page, row or database of the export that a link names; a view without a page leads to its database. */
export function linkedPage(plan: ExportPlan, href: string): string | undefined {
  const id = linkedId(href) ?? '';
  return plan.items.has(id) || plan.databaseOfRow.has(id) ? id : plan.databaseOfView.get(id);
}

const plainName = (file: string) =>
  file
    .replace(/\.[a-z]\w{1,4}$/i, '')
    .replaceAll(/[\s_]+/g, ' ')
    .toLowerCase();

/** "Untitled" and "untitled.png" are names of "Untitled.png", and of "Untitled 3.png", which was numbered when stored. */
function isNameOf(text: string, path: string): boolean {
  const name = plainName(posix.basename(path));
  return [name, name.replace(/[ -]?\(?\d+\)?$/, '')].includes(plainName(text));
}

/** What the links of one page lead to. Pages are found by their ids, files by their paths. */
export function linksOfPage(item: OutlineItem, { plan, attachments, idOf }: LinkTargets): PageLinks {
  const placedDatabases = new Set<string>();
  const [namedFiles, shownFiles] = [new Set<Attachment>(), new Set<Attachment>()];
  const findFile = (href: string) => attachments.find(href, item.folder);
  const findPage = (href: string) => linkedPage(plan, href);
  const picture = (href: string) => findFile(href)?.url ?? (/^https?:\/\//i.test(href) ? href : null);
  const isOwnDatabase = (id: string) =>
    plan.databases.has(id) && plan.items.get(id)?.parentId === item.id && !placedDatabases.has(id);

  const database = (id: string): EditorBlock | null => {
    const databaseId = plan.databaseOfView.get(id);
    if (!databaseId) return null;
    if (!isOwnDatabase(id)) return newBlock('database_embed', { database_id: idOf(databaseId) });
    placedDatabases.add(id);
    return {
      id: idOf(id),
      type: 'database',
      children: [],
      properties: { title: plan.items.get(id)?.name, _needsSetup: false },
    };
  };

  return {
    database,
    picture,
    nameOf: (href) => posix.basename(linkedPath(href, '')),
    isInArchive: (href) => Boolean(findPage(href) ?? findFile(href)),
    filesOfText: () => [...namedFiles].filter((file) => !shownFiles.has(file)).map((file) => attachmentBlock(file)),
    inline(href) {
      const file = findFile(href);
      if (file) namedFiles.add(file);
      const pageId = findPage(href);
      if (pageId) return { href: buildPagePath(idOf(pageId)), page_id: idOf(pageId) };
      return isSafeLink(href) ? { href } : {};
    },
    standalone(href, text) {
      const file = findFile(href);
      if (file) shownFiles.add(file);
      // A file's own name can have lost letters that the link's text still has.
      if (file) return attachmentBlock(file, /^[^/]+\.\w+$/.test(text) ? text : file.name);
      const pageId = findPage(href);
      if (!pageId) return null;
      // A page shows the databases that it holds, and its views of other ones.
      const id = linkedId(href) ?? '';
      if (id !== pageId || isOwnDatabase(id)) return database(id);
      return newBlock('page_link', {
        children: [],
        properties: { page_id: idOf(pageId), title: text, display_variant: 'simple' },
      });
    },
    image(href, alt) {
      const file = findFile(href);
      if (file) shownFiles.add(file);
      // Without a caption, exporters write the file's path, or the name that it had before it was stored.
      const isFileName = alt === href || findFile(alt) || isNameOf(alt, file?.name ?? linkedPath(href, ''));
      const caption = isFileName ? '' : alt;
      if (file) return { ...attachmentBlock(file), children: [{ text: caption }] };
      const url = picture(href);
      return url ? imageBlock(url, caption) : null;
    },
  };
}
