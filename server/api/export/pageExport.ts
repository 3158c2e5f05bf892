import { open } from 'node:fs/promises';
import { posix } from 'node:path';
import { Hono } from 'hono';
import { zoneNamed } from '../../../src/database/engine/dates/calendar';
import { buildCsvExport, buildPrintedTable } from '../../../src/database/engine/transfer/exportTable';
import { chunksOf } from '../../../src/shared/chunks';
import { LIGHT_TEXT } from '../../../src/shared/contentColors';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { BlockRecord } from '../../../src/shared/records';
import { fileOf, findObject } from '../../backend/storage/objects';
import type { ServerContext } from '../../context';
import { type Caller, DatabaseBusyError } from '../../database/database';
import { onceClosed } from '../../http/closing';
import { refusalFor } from '../../http/refusal';
import { sendWritten } from '../../http/unreadReplies';
import { ConcurrencyLimit } from '../../shares/waiting';
import { runInWorker, WorkerLimitError } from '../../workers/runInWorker';
import { takeTurn } from '../../workers/turns';
import { storedFile } from '../files/mediaDownload';
import { type ApiEnv, ApiFailure } from '../frame';
import { toPage } from '../pages/blockRecords';
import { type Links, linkedPageIds, lookOfPage, type PageHead, type Part, toHead, toParts } from './document';
import {
  accessOf,
  type ExportedPages,
  type ExportRequest,
  isPrinted,
  readTable,
  readTitles,
  withExportedPages,
} from './exportedPages';
import { toHtml } from './html';
import { toMarkdown } from './markdown';
import { createStaging, type Staging, withInlinedFiles } from './staging';
import type writeArchive from './writeArchive.worker';
import type { ArchiveEntry } from './writeArchive.worker';
import type writePdfs from './writePdf.worker';
import type { PdfDocument } from './writePdf.worker';

const TYPES = {
  md: 'text/markdown; charset=utf-8',
  html: 'text/html; charset=utf-8',
  pdf: 'application/pdf',
  csv: 'text/csv; charset=utf-8',
} as const;
type Format = keyof typeof TYPES;

const isFormat = (text: string): text is Format => Object.hasOwn(TYPES, text);

export function pageExport(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  // An export holds all of its texts, so the next one of the same account is read after it.
  const exportsOfAccount = new ConcurrencyLimit({ ofAccount: 1 });

  api.get('/v1/pages/:id/export', async (c) => {
    const caller = c.get('caller');
    const format = c.req.query('format') ?? 'md';
    const withSubpages = c.req.query('include_children') === 'true';
    const time = { now: context.now(), zone: zoneNamed(c.req.query('timeZone') ?? 'UTC') };
    const isTable = format === 'csv' && !withSubpages;
    const request = { id: c.req.param('id'), withSubpages, isTable, time };
    const answer = async (pages: ExportedPages) => {
      const isDatabase = pages.root.type === 'database';
      if (!isFormat(format) || (format === 'csv' && !isDatabase)) {
        const suggestion = `Choose Markdown, HTML${isDatabase ? ', PDF or CSV' : ' or PDF'}.`;
        return c.json({ error: `This page cannot be exported as "${format}".`, suggestion }, 400);
      }
      if (isDatabase && !accessOf(pages.root, []).can_export) {
        const suggestion = 'Its access settings can change that.';
        return c.json({ error: 'This database is closed for exports.', suggestion, code: 'export_closed' }, 403);
      }

      const room = context.disk.hold(caller.userId, 0);
      onceClosed(c, () => room?.release());
      const staging = await createStaging(context, room);
      try {
        const exporter = new Exporter(context, context.addresses.originOf(c.req.url), caller, pages, format, staging);
        const write = () => (isTable ? exporter.table(request) : exporter.single());
        const file = await (withSubpages ? exporter.archive() : write());
        return await sendWritten(c, await open(file), withSubpages ? 'application/zip' : TYPES[format]);
      } finally {
        await staging.remove();
      }
    };
    const { database } = context;
    return exportsOfAccount.run(() => withExportedPages(database, caller, request, answer), caller.userId);
  });

  return api;
}

/** A file of the workspace that goes along. Its content stays on the disk until it is written. */
interface EmbeddedFile {
  source: string;
  size: number;
  type: string;
  /** Its place in an archive. */
  path: string;
}

const MAX_FILE_BYTES = 50 * 1024 * 1024;
const MAX_FILES_BYTES = 400 * 1024 * 1024;
/** A PDF is made in memory, with its pictures. */
const MAX_PDF_FILES_BYTES = 100 * 1024 * 1024;
/** PDFs with more than this are made one at a time. */
const MANY_PICTURES_BYTES = 10 * 1024 * 1024;
const largePdfs = new ConcurrencyLimit({ all: 1 });

const WORKER_TIMEOUT_MS = 120_000;
/** Starting a thread takes longer than writing a short PDF. */
const PAGES_PER_THREAD = 25;

class Exporter {
  readonly #files = new Map<string, EmbeddedFile | null>();
  /** The files that stand inside a text, by what stands there until it is written. */
  readonly #inlined = new Map<string, EmbeddedFile>();
  #fileBytes = 0;

  constructor(
    readonly context: ServerContext,
    /** Where links to pages that do not go along lead. */
    readonly origin: string,
    readonly caller: Caller,
    readonly pages: ExportedPages,
    readonly format: Format,
    readonly staging: Staging,
  ) {}

  get #workerOptions() {
    return { userId: this.caller.userId, timeoutMs: WORKER_TIMEOUT_MS };
  }

  /** A CSV file, which grows while the rows are read. */
  async table(request: ExportRequest): Promise<string> {
    const { context, caller, pages, staging } = this;
    const schema = pages.schemaOf(request.id);
    const header = buildCsvExport([], schema, pages.time);
    // The byte order mark tells spreadsheets that the text is UTF-8.
    await staging.add([Buffer.from(`\ufeff${header}`)]);
    for await (const some of readTable(context.database, caller, request)) {
      const text = await takeTurn(caller.userId, () => buildCsvExport(some.rowsOf(request.id), schema, pages.time));
      await staging.add([Buffer.from(text.slice(header.length))]);
    }
    return staging.file;
  }

  /** Where the file lies. */
  async single(): Promise<string> {
    const [text = new Uint8Array()] = await this.#write([this.pages.root], null);
    await this.staging.add(withInlinedFiles(text, this.#inlined));
    return this.staging.file;
  }

  /** The page beside a folder of its name that holds its subpages, and so on below. */
  async archive(): Promise<string> {
    const paths = new Map<string, string>();
    const order: BlockRecord[] = [];
    const place = (page: BlockRecord, folder: string, taken: Map<string, number>) => {
      if (paths.has(page.id)) return;
      const name = uniqueName(fileName(this.pages.titleOf(page)), taken);
      paths.set(page.id, `${folder}${name}.${this.#formatOf(page)}`);
      order.push(page);
      const names = new Map<string, number>();
      for (const below of this.pages.pagesBelow(page)) place(below, `${folder}${name}/`, names);
    };
    place(this.pages.root, '', new Map([['files', 1]]));

    const entries: ArchiveEntry[] = [];
    for (const pages of chunksOf(order, PAGES_PER_THREAD)) {
      const files = await this.#write(pages, paths);
      for (const [index, file] of files.entries()) {
        const place = await this.staging.add([file]);
        entries.push({ path: paths.get(pages[index]?.id ?? '') ?? '', source: this.staging.file, ...place });
      }
    }
    for (const file of this.#files.values()) {
      if (file) entries.push({ path: file.path, source: file.source, start: 0, length: file.size });
    }
    const archive = `${this.staging.file}.zip`;
    await runInWorker<typeof writeArchive>('writeArchive', [entries, this.context.now(), archive], this.#workerOptions);
    return archive;
  }

  /** Only databases are tables; the pages beside them in an archive are texts. */
  #formatOf(page: BlockRecord): Format {
    return this.format === 'csv' && page.type !== 'database' ? 'md' : this.format;
  }

  /** A file for each page, in their order. */
  async #write(pages: readonly BlockRecord[], paths: Map<string, string> | null): Promise<Uint8Array[]> {
    const texts: Uint8Array[] = [];
    const documents: PdfDocument[] = [];
    for (const page of pages) {
      const prepared = await this.#prepare(page, paths);
      if (prepared instanceof Uint8Array) texts.push(prepared);
      else documents.push(prepared);
    }
    if (this.format !== 'pdf') return texts;
    const options = { ...this.#workerOptions, timeoutMs: WORKER_TIMEOUT_MS * documents.length };
    const write = () => runInWorker<typeof writePdfs>('writePdf', [documents], options);
    const written = this.#fileBytes > MANY_PICTURES_BYTES ? largePdfs.run(write) : write();
    return written.catch((error) => {
      if (refusalFor(error)) throw error;
      this.context.log.error('A PDF could not be written', error);
      const reason = error instanceof WorkerLimitError ? error.message : 'Something went wrong on the server.';
      throw new ApiFailure(422, `The PDF could not be written. ${reason} Choose Markdown or HTML.`, 'pdf_failed');
    });
  }

  /** The file of a text format, or what a thread needs to write a PDF. */
  async #prepare(page: BlockRecord, paths: Map<string, string> | null): Promise<Uint8Array | PdfDocument> {
    const { pages } = this;
    const format = this.#formatOf(page);
    if (format === 'csv') {
      return Buffer.from(`\ufeff${buildCsvExport(pages.rowsOf(page.id), pages.schemaOf(page.id), pages.time)}`);
    }
    const folder = posix.dirname(paths?.get(page.id) ?? '');
    const addresses = new Set<string>();
    const record = toPage(page);
    // Reading or writing a page of many megabytes takes long enough for others to notice, so they get time in between.
    const { userId } = this.caller;
    const blocks = await takeTurn(userId, () => pages.blocksOf(page));
    const titles = await readTitles(this.context.database, this.caller, linkedPageIds(blocks));
    const links: Links = {
      theme: lookOfPage(record)?.color === LIGHT_TEXT ? 'dark' : 'light',
      page: (id) => {
        const path = format === 'pdf' ? undefined : paths?.get(id);
        return path ? relativeAddress(folder, path) : `${this.origin}/files/editor/${encodeURIComponent(id)}`;
      },
      titleOf: (id) => titles.get(id),
      file: (stored) => {
        const address = new URL(stored, this.origin).href;
        addresses.add(address);
        return address;
      },
      database: (id) => {
        const database = pages.databaseOf(id);
        return database ? { name: pages.titleOf(database), table: tablePart(id) } : null;
      },
    };
    const tablePart = (databaseId: string): Part => {
      const { lines, rowIds, titleColumn } = pages.tableOf(databaseId);
      if (!paths || format === 'pdf') return { kind: 'table', rows: lines };
      return { kind: 'table', rows: lines, links: { column: titleColumn, addresses: rowIds.map(links.page) } };
    };
    const head = toHead(record, links);
    const parts = await takeTurn(userId, () => [
      ...descriptionParts(page),
      ...this.#propertyParts(page),
      ...toParts(blocks, links),
    ]);
    if (page.type === 'database') parts.push(tablePart(page.id));

    const pictures: PdfDocument['pictures'] = new Map();
    const replaced = new Map<string, string>();
    for (const address of addresses) {
      const file = await this.#findFile(address);
      if (!file) continue;
      const isImage = /^image\/[\w.+-]+$/.test(file.type);
      if (isImage) pictures.set(address, { name: posix.basename(file.path), source: file.source });
      if (format !== 'pdf' && paths) replaced.set(address, relativeAddress(folder, file.path));
      else if (format !== 'pdf' && isImage) {
        const mark = generateUuid();
        this.#inlined.set(mark, file);
        replaced.set(address, `data:${file.type};base64,${mark}`);
      }
    }
    if (format === 'pdf') return { head, parts, pictures };
    const render = format === 'html' ? toHtml : toMarkdown;
    return takeTurn(userId, () =>
      Buffer.from(render(headWithAddresses(head, replaced), withAddresses(parts, replaced))),
    );
  }

  /** A row's property values are printed above its body. */
  #propertyParts(page: BlockRecord): Part[] {
    if (page.type !== 'database_row' || !page.database_id) return [];
    const schema = this.pages
      .schemaOf(page.database_id)
      .filter((property) => property.property_type !== 'title' && isPrinted(property));
    const [names = [], values = []] = buildPrintedTable([this.pages.withAuthors(page)], schema, this.pages.time);
    const lines = names.map((name, index) => [name, values[index] ?? '']).filter(([, value]) => value !== '');
    return lines.length > 0 ? [{ kind: 'table', rows: [['Property', 'Value'], ...lines] }] : [];
  }

  /** A file of this workspace that the page shows; null for one from elsewhere, or one too large to go along. */
  async #findFile(address: string): Promise<EmbeddedFile | null> {
    const known = this.#files.get(address);
    if (known !== undefined) return known;
    let file: EmbeddedFile | null = null;
    const place = storedFile(address);
    const object =
      place && (await findObject(this.context, this.caller, place.bucket, place.path).catch(nullUnlessBusy));
    const size = object?.metadata.size ?? 0;
    const most = this.format === 'pdf' ? MAX_PDF_FILES_BYTES : MAX_FILES_BYTES;
    if (object && size <= MAX_FILE_BYTES && this.#fileBytes + size <= most) {
      this.#fileBytes += size;
      const path = `files/${this.#files.size + 1}-${fileName(posix.basename(object.name))}`;
      file = { source: fileOf(this.context, object), size, type: object.metadata.mimetype, path };
    }
    this.#files.set(address, file);
    return file;
  }
}

/** Another try finds the file, and an export without it would look complete. */
function nullUnlessBusy(error: unknown): null {
  if (error instanceof DatabaseBusyError) throw error;
  return null;
}

function descriptionParts({ properties }: BlockRecord): Part[] {
  const text = nonEmptyText(asRecord(properties).description);
  return text ? [{ kind: 'text', runs: [{ text, italic: true }] }] : [];
}

/** File systems take 255 bytes; a number and the ending come on top of the title. */
const MAX_NAME_BYTES = 220;
const RESERVED_NAMES = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i;

/** A title as a name that every file system takes. Some keep one file only of "é" written in two ways. */
function fileName(title: string): string {
  let name = title
    .normalize('NFC')
    .slice(0, 1000)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to replace
    .replace(/[\u0000-\u001f\u007f<>:"/\\|?*]+/g, '-')
    .replace(/^[\s.]+|[\s.]+$/g, '');
  name = [...name].slice(0, 80).join('');
  while (Buffer.byteLength(name) > MAX_NAME_BYTES) name = [...name].slice(0, -1).join('');
  name = name.trim() || 'Untitled';
  return RESERVED_NAMES.test(name) ? `${name}-` : name;
}

/** `taken` holds each name with the last number that was tried for it, as thousands of rows can be "Untitled". */
function uniqueName(name: string, taken: Map<string, number>): string {
  let unique = name;
  let number = taken.get(name.toLowerCase()) ?? 1;
  while (taken.has(unique.toLowerCase())) unique = `${name} ${++number}`;
  taken.set(unique.toLowerCase(), 1).set(name.toLowerCase(), number);
  return unique;
}

const relativeAddress = (folder: string, path: string) =>
  posix.relative(folder, path).split('/').map(encodeURIComponent).join('/');

function headWithAddresses(head: PageHead, replaced: Map<string, string>): PageHead {
  const { icon, cover } = head;
  const addressOf = ({ address }: { address: string }) => replaced.get(address) ?? address;
  return {
    ...head,
    icon: icon?.kind === 'image' ? { ...icon, address: addressOf(icon) } : icon,
    cover: cover?.kind === 'image' ? { ...cover, address: addressOf(cover) } : cover,
  };
}

function withAddresses(parts: Part[], replaced: Map<string, string>): Part[] {
  if (replaced.size === 0) return parts;
  return parts.map((part) => {
    if (part.kind === 'image') return { ...part, address: replaced.get(part.address) ?? part.address };
    if (!('runs' in part)) return part;
    return {
      ...part,
      runs: part.runs.map((run) => (run.href ? { ...run, href: replaced.get(run.href) ?? run.href } : run)),
    };
  });
}
