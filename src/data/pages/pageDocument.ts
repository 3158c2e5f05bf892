import { dequal } from 'dequal';
import { saveAs } from '../../core/accountSaves';
import { tellOvertaken } from '../../core/notices/overtakenEdits';
import { nameReaders } from '../../database/engine/formula/readerNames';
import { toRichText } from '../../database/engine/values/text';
import { deviceTimeZone } from '../../platform/deviceZone';
import { blocksToJson, findChangedParts } from '../../shared/blocks/blockIdentity';
import { getTextRuns } from '../../shared/blocks/blocks';
import { mergeTexts } from '../../shared/blocks/mergeBlocks';
import { giveWay } from '../../shared/blocks/overtakenLines';
import { blocksOfPage } from '../../shared/blocks/pageBlocks';
import { getRichTextPlainText } from '../../shared/blocks/plainText';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { getPageIconDisplay } from '../../shared/pageIcons';
import type {
  EditOrigin,
  EditorBlock,
  JsonRecord,
  Moment,
  PageCover,
  PageIcon,
  PageRecord,
} from '../../shared/records';
import { extractTitle, isUntitledTitle, UNTITLED } from '../../shared/titles';
import { type AutosaveClock, AutosaveQueue, PAGE_GONE } from '../autosave/autosaveQueue';
import { momentNow, sendEdits, waitedSince } from '../autosave/editOrigins';
import { makeOnce } from '../autosave/reconnect';
import { addDocument, announceChange, findDocument, updateRegistry } from './openPages';
import { type DatabaseTrash, type NotifyOfPage, PageDatabases } from './pageDatabases';
import { getPageReaders } from './pageReaders';
import { keepUnsaved, toPageSummary } from './pageSummary';
import { PageText } from './pageText';
import { moveToTrashFrom, restoreIfTrashed, updatePage } from './pageWrites';

type Blocks = readonly EditorBlock[];

/** A screen that shows the text. It holds none itself. */
export interface TextReader {
  /** The text has changed, through this screen or elsewhere. */
  showText(isOwn: boolean): void;
  forgetHistory(): void;
}

export interface DocumentServices {
  openQueue(document: PageDocument): AutosaveQueue;
  /** Begins to take in what other windows write; gives the function that ends it. */
  follow(document: PageDocument): () => void;
  trash: DatabaseTrash;
}

export const pageServices: DocumentServices = {
  openQueue: openPageQueue,
  follow: ({ page, text }) => (page.type === 'database' ? () => {} : text.follow()),
  trash: {
    moveToTrash: (id, pageId) => moveToTrashFrom(pageId, id),
    restoreFromTrash: restoreIfTrashed,
    moveBelow: (id, pageId) => makeOnce((change) => updatePage(id, { parent_id: pageId }, { change })),
    nameReaders: (id) => getPageReaders(id).then(nameReaders, () => ''),
  },
};

function nameIcon(icon: unknown): string {
  const shown = getPageIconDisplay(icon);
  return shown?.type === 'image' ? 'an image' : (shown?.value ?? '');
}

/** The page with another icon or cover in each of the three places where readers look for it. */
const withPart = <Part extends 'icon' | 'cover'>(
  page: PageRecord,
  part: Part,
  value: PageRecord[Part],
): PageRecord => ({
  ...page,
  [part]: value,
  metadata: { ...page.metadata, [part]: value },
  properties: { ...page.properties, [part]: value },
});

/**
 * A page that is open here: its text, its other fields, and what of both the server does not have yet. Screens show it and
 * change it. What comes from the server is laid together with it in one place, wherever it was read.
 */
export class PageDocument {
  readonly pageId: string;
  readonly databases: PageDatabases;
  readonly text: PageText;
  readonly queue: AutosaveQueue;
  readonly trash: DatabaseTrash;
  /** Where the latest screen shows what there is to say. */
  notify: NotifyOfPage = () => {};
  /** How often somebody has changed something here, and how often the text. */
  edits = 0;
  textEdits = 0;
  #page: PageRecord;
  #blocks: EditorBlock[];
  #screens = 0;
  readonly #readers = new Set<TextReader>();
  readonly #listeners = new Set<() => void>();
  readonly #savedElsewhere = new Set<(page: PageRecord) => PageRecord>();
  #unfollow = () => {};
  /** The newest stored page, while something is unsaved here. */
  #toldMeanwhile: PageRecord | null = null;
  #isFilling = false;
  /** What the unsaved values, names and definitions besides the page's own text were made from. */
  readonly #origins = new Map<string, EditOrigin>();
  /** When the blocks of the text were edited last, by their ids. */
  readonly #editedAt = new Map<string, Moment>();

  constructor(
    loaded: PageRecord,
    /** Who makes the edits. */
    readonly userId: string,
    private readonly services: DocumentServices = pageServices,
  ) {
    this.pageId = loaded.id;
    this.trash = services.trash;
    this.#page = toPageSummary(loaded);
    this.#blocks = blocksOfPage(loaded);
    this.databases = new PageDatabases(this);
    this.databases.addStored(loaded);
    this.text = new PageText(this, loaded);
    this.queue = services.openQueue(this);
  }

  /** Everything but the text. */
  get page(): PageRecord {
    return this.#page;
  }

  get blocks(): EditorBlock[] {
    return this.#blocks;
  }

  get isShown(): boolean {
    return this.#screens > 0;
  }

  get isSaved(): boolean {
    const { pendingCount, isSaving } = this.queue.getState();
    return pendingCount === 0 && !isSaving;
  }

  /** The server no longer has the page. */
  get isGone(): boolean {
    return this.queue.getState().lastError === PAGE_GONE;
  }

  get hasSyncedEdits(): boolean {
    return this.#blocks.some((block) => block.type === 'synced_block' && this.text.isUnsaved(block));
  }

  /** The page as the server would give it once everything is saved. */
  toLoadedPage(): PageRecord {
    return this.#page.type === 'database' ? this.#page : { ...this.#page, content: blocksToJson(this.#blocks) };
  }

  /** Keeps the page up to date for a screen until the returned function is called. */
  hold(notify: NotifyOfPage): () => void {
    this.notify = notify;
    this.#screens += 1;
    if (this.#screens === 1) {
      // While it is on screen, a database follows its own changes.
      if (this.#page.type === 'database') this.showText(blocksOfPage(this.#page));
      this.#unfollow = this.services.follow(this);
    }
    updateRegistry(this);
    return () => {
      this.#screens -= 1;
      if (this.#screens === 0) this.#unfollow();
      if (this.#screens === 0 && !this.isSaved) void this.queue.flushQueue();
      updateRegistry(this);
    };
  }

  // The text

  /** Tells a screen of all changes. */
  read(reader: TextReader): () => void {
    this.#readers.add(reader);
    return () => this.#readers.delete(reader);
  }

  /** Somebody writes, on a screen or elsewhere. */
  edit(blocks: EditorBlock[], by?: TextReader): void {
    const before = this.#blocks;
    const [had, has] = findChangedParts(before, blocks);
    const [known, editedAt] = [new Set(had), momentNow()];
    for (const block of has) if (!known.has(block)) this.#editedAt.set(block.id, editedAt);
    this.showText(blocks, by);
    this.saveText();
    this.databases.follow(before, blocks);
  }

  /** Shows another text without saving it. */
  showText(blocks: EditorBlock[], by?: TextReader): void {
    this.#blocks = blocks;
    for (const reader of this.#readers) reader.showText(reader === by);
  }

  /** The text is saved as it stands when the save starts. */
  saveText(): void {
    this.edits += 1;
    this.textEdits += 1;
    this.queue.enqueuePageMetaUpdate(this.#textPayload);
  }

  readonly #textPayload = (): JsonRecord => ({
    updated_at: new Date().toISOString(),
    metadata: {},
    content: blocksToJson(this.#blocks),
  });

  merge(page: PageRecord, stored: Blocks, base: Blocks, mayHoldOurs: boolean): void {
    const ours = this.#blocks;
    const { changed_ms_ago = Number.POSITIVE_INFINITY } = page;
    const isEarlier = (block: EditorBlock) => this.#waitOf(block) > changed_ms_ago;
    const [lasting, overtaken] = giveWay(base, ours, stored, mayHoldOurs, isEarlier);
    for (const line of overtaken) {
      tellOvertaken(line.id, `${extractTitle(page) || UNTITLED}, a line`, getRichTextPlainText(getTextRuns(line)));
    }
    const merged = mergeTexts(base, lasting, stored, mayHoldOurs);
    if (merged.length === 0) return;
    if (blocksToJson(merged) !== blocksToJson(ours)) this.showText(merged);
    this.databases.followMerge(base, stored);
    this.databases.addStored(page);
    // Undoing the removal would write the copy's older lines into every page that shows them.
    const isOutdatedRemoval = ({ id, type, children }: EditorBlock) => {
      const was =
        type === 'synced_block' && !ours.some((block) => block.id === id) && base.find((block) => block.id === id);
      return was && !dequal(children, was.children);
    };
    if (stored.some(isOutdatedRemoval)) for (const reader of this.#readers) reader.forgetHistory();
  }

  /** For how long the last edit of a block has waited. */
  #waitOf({ id }: EditorBlock): number {
    const editedAt = this.#editedAt.get(id);
    return editedAt ? waitedSince(editedAt) : 0;
  }

  // The other fields

  /** Calls back when any of them changes. */
  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  changeTitle(typed: string): void {
    const title = typed.trim();
    // A row keeps its title among its values.
    const isRow = this.#page.type === 'database_row';
    this.#keepOrigin('title', { from: extractTitle(this.#page), sent: [], name: 'title' });
    this.#save({ title, ...(!isRow && { metadata: { title } }) });
    this.show((page) => ({
      ...page,
      title,
      properties: { ...page.properties, title: isRow ? toRichText(title) : title },
    }));
  }

  changeIcon(icon: PageIcon | null): void {
    this.#keepOrigin('icon', {
      from: this.#page.icon ?? null,
      sent: [],
      isWhole: true,
      name: 'icon',
      toText: nameIcon,
    });
    const isRow = this.#page.type === 'database_row';
    this.#save({
      icon,
      metadata: { icon },
      ...(isRow && { properties: { icon } }),
      page_chrome_action: { icon: icon ? 'set' : 'remove' },
    });
    this.show((page) => withPart(page, 'icon', icon));
  }

  changeCover(cover: PageCover | null): void {
    const toText = (chosen: unknown) => (chosen ? 'another one' : '');
    this.#keepOrigin('cover', { from: this.#page.cover ?? null, sent: [], isWhole: true, name: 'cover', toText });
    this.#save({ properties: { cover }, page_chrome_action: { cover: cover ? 'set' : 'remove' } });
    this.show((page) => withPart(page, 'cover', cover));
  }

  changeProperties(properties: JsonRecord): void {
    for (const [key, value] of Object.entries(properties)) {
      const from = String(this.#page.properties[key] ?? '');
      if (typeof value === 'string') this.#keepOrigin(key, { from, sent: [], name: key });
    }
    this.#save({ properties });
    this.show((page) => ({ ...page, properties: { ...page.properties, ...properties } }));
  }

  /** `madeFrom` tells of the values among them what they were changed from. */
  changeMetadata(metadata: JsonRecord, madeFrom: Record<string, EditOrigin> = {}): void {
    for (const [key, origin] of Object.entries(madeFrom)) this.#keepOrigin(key, origin);
    // Another window may define a property at the same time.
    if ('_properties' in metadata)
      this.#keepOrigin('_properties', { from: asRecord(this.#page.metadata._properties), sent: [] });
    // A date reminds of its page, as one of a database does of its row.
    this.#save({ metadata, reminder_timezone: deviceTimeZone() });
    this.show((page) => ({ ...page, metadata: { ...page.metadata, ...metadata } }));
  }

  /** Lets the server fill the page, which is still blank. What somebody types meanwhile stands instead of what comes. */
  async fill(work: () => Promise<PageRecord>): Promise<void> {
    this.#isFilling = true;
    try {
      // A save that came later would write the blank page over the rest.
      if (!(await this.queue.flushQueue())) throw new Error('The page has unsaved edits.');
      this.receiveFields(toPageSummary(await work()));
    } finally {
      this.#isFilling = false;
    }
  }

  /** All that is done to a value until it is saved was made from what stood there before. */
  #keepOrigin(key: string, origin: EditOrigin): void {
    if (this.queue.holdsField(key)) return;
    if (this.#isFilling && typeof origin.from === 'string' && isUntitledTitle(origin.from)) this.#origins.delete(key);
    else this.#origins.set(key, origin);
  }

  /** Saves fields of the page. With its values, names and definitions goes what they were made from. */
  send(patch: JsonRecord, save: (patch: JsonRecord) => Promise<PageRecord>): Promise<PageRecord> {
    const values: JsonRecord = { ...asRecord(patch.metadata), ...asRecord(patch.properties), title: patch.title };
    const edits = [...this.#origins].flatMap(([key, origin]) => {
      const value = values[key];
      return value === undefined || (value === null && !origin.isWhole) ? [] : [[key, { origin, value }]];
    });
    return sendEdits(Object.fromEntries(edits), (typedOver) =>
      save({ ...patch, ...(Object.keys(typedOver).length > 0 && { typed_over: typedOver }) }),
    );
  }

  #save(patch: JsonRecord): void {
    this.edits += 1;
    const editedAt = momentNow();
    for (const key in { ...patch, ...asRecord(patch.metadata), ...asRecord(patch.properties) }) {
      const origin = this.#origins.get(key);
      if (origin) origin.editedAt = editedAt;
    }
    this.queue.enqueuePageMetaUpdate({ updated_at: new Date().toISOString(), ...patch });
  }

  /** Shows a change of the other fields that is saved elsewhere, where the server does not have it before `saving` ends. */
  show(change: (page: PageRecord) => PageRecord, saving?: Promise<unknown>): void {
    if (saving) {
      this.#savedElsewhere.add(change);
      const end = () => this.#savedElsewhere.delete(change);
      // Before whoever waits for the answer shows what is stored.
      void saving.then(end, end);
    }
    const before = this.#page;
    this.#page = change(before);
    if (this.#page === before) return;
    for (const listener of this.#listeners) listener();
    announceChange(this, before);
  }

  // What the server holds

  /** The page was read from the server, text included. */
  receive(loaded: PageRecord): void {
    this.receiveFields(toPageSummary(loaded), loaded);
    if (loaded.type !== 'database') this.text.receive(loaded);
  }

  /**
   * The other fields came from the server: in an answer or a notice. What is unsaved here stays. Only a page that was read
   * by itself tells whether one above it is in the trash.
   */
  receiveFields(stored: PageRecord, { in_trash = false, trashed_with = null }: Partial<PageRecord> = this.#page): void {
    const isOlder = Date.parse(stored.updated_at) < Date.parse(this.#page.updated_at);
    // What others did during a save is shown with its answer, which may be older.
    const latest = isOlder ? this.#toldMeanwhile : stored;
    this.#toldMeanwhile = this.isSaved ? null : latest;
    const page = latest ? keepUnsaved(this.#page, latest, (key) => this.queue.holdsField(key)) : this.#page;
    const shown = [...this.#savedElsewhere].reduce((changed, change) => change(changed), page);
    this.show(() => ({ ...shown, in_trash, trashed_with }));
  }

  /** A database view shows other values of this row. Without `updatedAt`, they are not saved yet. */
  receiveValues(values: JsonRecord, updatedAt = this.#page.updated_at): void {
    const { metadata, properties } = this.#page;
    const known = Object.entries(values).filter(([key]) => key in metadata);
    this.receiveFields({
      ...this.#page,
      updated_at: updatedAt,
      properties: { ...properties, ...values },
      metadata: { ...metadata, ...Object.fromEntries(known) },
    });
  }

  // Leaving

  /** The window may be gone before any answer comes, also the one to a save that is running. */
  sendUnsaved(): void {
    const change = this.queue.sendUnsaved();
    if (!change) return;
    const waited = this.#blocks.flatMap((block) => {
      const wait = this.#waitOf(block);
      return wait > 0 && this.text.isUnsaved(block) ? [[block.id, wait]] : [];
    });
    void this.send(change.patch, (patch) => this.text.saveLast(patch, change, Object.fromEntries(waited))).catch(
      () => {},
    );
  }
}

/** The queue that brings a page's changes to the server: its text with the blocks that have rows, as one write. */
export function openPageQueue(document: PageDocument, clock?: AutosaveClock): AutosaveQueue {
  const { pageId, userId, text } = document;
  let answer: PageRecord | null = null;
  const queue = new AutosaveQueue(
    pageId,
    {
      save: (given, change) =>
        saveAs(userId, async () => {
          answer = await document.send(given, (patch) => text.save(patch, change));
        }),
    },
    clock,
  );
  queue.configure({
    telemetry: {
      onSuccess: (commit) => logger.debug('[NotionPage] Saved:', commit),
      onRetry: (attempt) => logger.warn('[NotionPage] Retrying a save:', attempt),
    },
  });
  queue.subscribe(() => {
    // Until then the queue holds what the answer is about.
    if (answer && !queue.getState().isSaving) {
      const saved = answer;
      answer = null;
      document.receiveFields(toPageSummary(saved));
    }
    updateRegistry(document);
  });
  return queue;
}

/** The document of a page that was just read; the one that is there takes in what is new. */
export function openDocument(loaded: PageRecord, userId: string): PageDocument {
  const known = findDocument(loaded.id);
  known?.receive(loaded);
  const document = known ?? new PageDocument(loaded, userId);
  addDocument(document);
  return document;
}
