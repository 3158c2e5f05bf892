import { BackendClient } from '../../core/backend/BackendClient';
import { parseBlockList } from '../../shared/blockContent';
import { blocksToJson, isSame } from '../../shared/blocks/blockIdentity';
import { findRowChanges, type RowChanges } from '../../shared/blocks/rowChanges';
import { packTextBase } from '../../shared/blocks/textBase';
import { asRecord, isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { textDigest } from '../../shared/textDigest';
import { writeRows } from '../autosave/blockWriter';
import { subscribeToTable, type TableChange } from '../live/tableChanges';
import { getPageViaApi } from './pageApi';
import { isUpdateConflict, updatePage } from './pageWrites';

type Blocks = readonly EditorBlock[];

/** An open page, as its text is saved and merged. */
export interface OpenText {
  readonly blocks: Blocks;
  /**
   * Lays the stored page together with what is written here; `common` is what both were made from, unless the stored text
   * is one of the `unanswered` ones that this window sent. Gives the stored blocks.
   */
  merge(stored: PageRecord, common: Blocks, unanswered: readonly Blocks[]): Blocks;
}

const MOST_ATTEMPTS = 5;
const MOST_UNANSWERED = 20;
const FOLLOW_DELAY_MS = 300;
const LONGEST_FOLLOW_DELAY_MS = 30_000;
/** No page has it, so that the server goes by the text alone. */
const UNKNOWN_REVISION = new Date(0).toISOString();

/** When the text of a changed row was last edited, if that was the latest edit of the page. */
function latestTextEdit(row: JsonRecord): unknown {
  const { version_history: versions } = asRecord(asRecord(row.properties).metadata);
  const { changed_fields: fields, edited_at } = asRecord(Array.isArray(versions) ? versions[0] : null);
  return Array.isArray(fields) && fields.includes('content') ? edited_at : null;
}

/** Databases and pages are changed on screens of their own. */
const isOwnRow = ({ type }: { type: string }) => !['page', 'database', 'database_row'].includes(type);

const asPatch = (changes: RowChanges): JsonRecord =>
  changes.upsert.length + changes.remove.length > 0 ? { block_changes: changes } : {};

type Adapt = (block: EditorBlock) => EditorBlock;

/** The stored page with its text changed block by block. */
function adaptContent(page: PageRecord, adapt: Adapt): PageRecord {
  const blocks = parseBlockList(page.content);
  const adapted = blocks.map((block) => (isPlainRecord(block) ? adapt(block as EditorBlock) : block));
  return adapted.some((block, index) => block !== blocks[index]) ? { ...page, content: JSON.stringify(adapted) } : page;
}

const isLater = (one: string | null, other: string | null) => Date.parse(one ?? '') > Date.parse(other ?? '');

/**
 * Keeps the text of a page whole that is open in several places. Each save names the revision that it builds on, and the
 * server refuses one that is not its latest: then what others have written is taken in first. Their changes also show
 * while nobody writes here.
 */
export class PageText {
  readonly #pageId: string;
  /** What both sides last had in common, and the server's revision that holds it; null while unknown. */
  #common: Blocks;
  #revision: string | null;
  /** The latest revision that the server told of. */
  #announced: string | null = null;
  /** Texts whose save failed, but may have been stored with only the answer lost. */
  #unanswered: Blocks[] = [];
  /** Digests of the text that the server held when this window last knew, and of what the latest save brings. */
  #stored: string;
  #sent = '';
  #sentBlocks: Blocks = [];
  /** The blocks that are rows on the server, and those that a save without an answer may have written or removed. */
  #rows = new Set<string>();
  #uncertainRows = new Set<string>();
  #adapt: Adapt | null = null;
  #isSaving = false;
  #isOpen = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly open: OpenText,
    loaded: PageRecord,
  ) {
    this.#pageId = loaded.id;
    this.#common = open.blocks;
    this.#revision = loaded.updated_at;
    this.#stored = loaded._textDigest ?? textDigest(loaded.content);
    this.#readRows(loaded);
  }

  /** Follows what others write, for as long as a screen shows the page. */
  follow(): () => void {
    this.#isOpen = true;
    let hasJoined = false;
    const leave = subscribeToTable(
      { channel: `page-text:${this.#pageId}`, table: 'blocks', event: 'UPDATE', filter: `id=eq.${this.#pageId}` },
      this.#hear,
      () => {
        // Nothing was told while the connection was lost, nor between the reading of the text and the first joining.
        if (hasJoined) this.#followSoon();
        else void this.#checkRevision();
        hasJoined = true;
      },
    );
    globalThis.document?.addEventListener('visibilitychange', this.#checkRevision);
    globalThis.window?.addEventListener('focus', this.#checkRevision);
    return () => {
      leave();
      globalThis.document?.removeEventListener('visibilitychange', this.#checkRevision);
      globalThis.window?.removeEventListener('focus', this.#checkRevision);
      this.#isOpen = false;
      clearTimeout(this.#timer);
    };
  }

  /**
   * Every window shows some texts in another form than the stored one, such as the current names of mentioned pages. That
   * is no edit: two windows that both do it must not get it twice.
   */
  showAdapted(adapt: Adapt): void {
    this.#adapt = adapt;
    this.#common = this.#common.map(adapt);
  }

  /** With `isLeaving`, the window may be gone before any answer comes. */
  save = async (patch: JsonRecord, isLeaving = false): Promise<PageRecord> => {
    const send = (fields: JsonRecord) => updatePage(this.#pageId, fields, { keepalive: isLeaving });
    if (!('content' in patch)) return send(patch);
    // The text is too long for this server, but not its blocks.
    if (patch.content === undefined) return this.#sendWithRows(patch, this.open.blocks, send);
    this.#isSaving = true;
    try {
      for (let attempt = 1; ; attempt += 1) {
        // The window may have stayed open since.
        const isHurried = isLeaving && attempt === 1;
        if (!isHurried && this.#revision === null) await this.#catchUp();
        const { blocks } = this.open;
        const content = blocksToJson(blocks);
        this.#sent = textDigest(content);
        this.#sentBlocks = blocks;
        const text = {
          content,
          expected_updated_at: this.#revision ?? UNKNOWN_REVISION,
          // There is no time to read what made the revision a new one, which may have been a value of the page.
          ...(isHurried && { expected_texts: this.#knownTexts() }),
        };
        try {
          const page = await this.#sendWithRows({ ...patch, ...text }, blocks, send);
          this.#common = blocks;
          this.#stored = this.#sent;
          this.#unanswered = [];
          this.#revision = page.updated_at;
          return page;
        } catch (error) {
          if (!isUpdateConflict(error)) this.#noteUnanswered(blocks);
          if (!isUpdateConflict(error) || attempt === MOST_ATTEMPTS) throw error;
          this.#revision = null;
        }
      }
    } finally {
      this.#isSaving = false;
      if (this.#revision !== null && isLater(this.#announced, this.#revision)) this.#followSoon();
    }
  };

  async #sendWithRows(
    patch: JsonRecord,
    blocks: Blocks,
    send: (fields: JsonRecord) => Promise<PageRecord>,
  ): Promise<PageRecord> {
    const changes = this.#findRowChanges(blocks);
    for (const { id } of changes.upsert) this.#uncertainRows.add(id);
    const page = await send({ ...patch, ...asPatch(changes) });
    if (asRecord(page).block_changes_saved !== true) await writeRows(changes, this.#pageId);
    this.#rows = new Set([...this.#rows, ...changes.upsert.filter(isOwnRow).map(({ id }) => id)]);
    for (const id of changes.remove) this.#rows.delete(id);
    this.#uncertainRows.clear();
    return page;
  }

  #findRowChanges(blocks: Blocks): RowChanges {
    return findRowChanges(this.#common, blocks, { ids: this.#rows, uncertain: this.#uncertainRows });
  }

  #readRows({ children }: PageRecord): void {
    if (children) this.#rows = new Set(children.filter(isOwnRow).map(({ id }) => id));
  }

  /** Whether a block holds something that the server does not have yet. */
  isUnsaved(block: EditorBlock): boolean {
    return !this.#common.some((stored) => stored === block || (stored.id === block.id && isSame(stored, block)));
  }

  /**
   * The text as a window that is gone sends it, beside a save that may be running. The server takes it whichever of them
   * comes first, and lays it together with what others have written, as nobody is left here to do it.
   */
  lastText(): JsonRecord {
    const { blocks } = this.open;
    const origins = [this.#common, this.#sentBlocks].map((earlier) => packTextBase(earlier, blocks));
    return {
      content: blocksToJson(blocks),
      expected_updated_at: this.#revision ?? UNKNOWN_REVISION,
      expected_texts: this.#knownTexts(),
      ...(this.#common.length > 0 && { text_base: origins }),
      ...asPatch(this.#findRowChanges(blocks)),
    };
  }

  /** Digests of the texts that the server may hold, unless others have written in the page. */
  #knownTexts = (): string[] => [
    this.#stored,
    this.#sent,
    ...this.#unanswered.map((blocks) => textDigest(blocksToJson(blocks))),
  ];

  /** The earliest are kept: once the connection is gone, later saves do not arrive at all. */
  #noteUnanswered(blocks: Blocks): void {
    if (this.#unanswered.length < MOST_UNANSWERED && !this.#unanswered.includes(blocks)) this.#unanswered.push(blocks);
  }

  /** The page came from the server, with its text. */
  receive(stored: PageRecord, isSaving = this.#isSaving): void {
    if (isSaving) {
      // It may hold what is being saved now, which would look like the words of another window.
      if (!isLater(this.#announced, stored.updated_at)) this.#announced = stored.updated_at;
      return;
    }
    // It was read before the last save of this window.
    if (isLater(this.#revision, stored.updated_at)) return;
    const shown = this.#adapt ? adaptContent(stored, this.#adapt) : stored;
    this.#common = this.open.merge(shown, this.#common, this.#unanswered);
    this.#readRows(stored);
    this.#revision = stored.updated_at;
    if (stored._textDigest === this.#stored) return;
    this.#stored = stored._textDigest ?? '';
    // If the server holds them later, another window has taken back what it wrote.
    this.#unanswered = [];
    this.#sent = '';
    this.#sentBlocks = [];
  }

  /** A save waits for it, unless one is running and must not be mixed with it. */
  async #catchUp(isSaving = () => false): Promise<void> {
    const stored = await getPageViaApi(this.#pageId);
    this.receive(stored, isSaving());
  }

  #hear = ({ new: now, old }: TableChange): void => {
    const revision = String(now.updated_at);
    const edited = latestTextEdit(now);
    if (old.properties !== undefined && (edited === null || edited === latestTextEdit(old))) {
      // Opening a page, for one, leaves its text alone.
      const isNext = this.#revision !== null && Date.parse(String(old.updated_at)) === Date.parse(this.#revision);
      if (isNext && !this.#isSaving) this.#revision = revision;
      return;
    }
    this.#announced = revision;
    if (!this.#isSaving && !(this.#revision && !isLater(revision, this.#revision))) this.#followSoon();
  };

  /** Also done on return to the window: a sleeping device loses its connection, which can take minutes to notice. */
  #checkRevision = async (): Promise<void> => {
    if (globalThis.document?.visibilityState === 'hidden') return;
    const { data } = await BackendClient.from<PageRecord>('blocks')
      .select('updated_at')
      .eq('id', this.#pageId)
      .maybeSingle();
    if (!data || !this.#revision || !isLater(data.updated_at, this.#revision)) return;
    this.#announced = data.updated_at;
    if (!this.#isSaving && this.#isOpen) this.#followSoon();
  };

  #followSoon(delayMs = FOLLOW_DELAY_MS): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      if (this.#isSaving) return;
      this.#catchUp(() => this.#isSaving).catch((error: unknown) => {
        logger.warn('[PageText] What others wrote could not be read yet:', this.#pageId, error);
        // No further notice may come, so the window would keep its old text.
        if (this.#isOpen) this.#followSoon(Math.min(2 * delayMs, LONGEST_FOLLOW_DELAY_MS));
      });
    }, delayMs);
  }
}
