import { type ApiFetchOptions, outlivesWindow } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import type { NamedChange } from '../../core/backend/changeNames';
import { blocksToJson, isSame } from '../../shared/blocks/blockIdentity';
import { mergeTexts, withKnownIds } from '../../shared/blocks/mergeBlocks';
import { blocksOfPage } from '../../shared/blocks/pageBlocks';
import { findRowChanges, type RowChanges } from '../../shared/blocks/rowChanges';
import { isMadeFrom, isSameSave, lastSaveOf, readSaves, type SaveName } from '../../shared/blocks/saveNames';
import { packTextBase } from '../../shared/blocks/textBase';
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { writeRows } from '../autosave/writeRows';
import { subscribeToTable, type TableChange } from '../live/tableChanges';
import { getPageViaApi } from './pageApi';
import { isUpdateConflict, updatePage } from './pageWrites';

type Blocks = readonly EditorBlock[];
type SendOptions = Pick<ApiFetchOptions, 'change' | 'keepalive'>;

/** An open page, as its text is saved and merged. */
export interface OpenText {
  readonly blocks: Blocks;
  /**
   * Lays the text of the stored page together with what is written here. `base` is what both were made from, unless the
   * stored one `mayHoldOurs`: words of a save without an answer.
   */
  merge(page: PageRecord, stored: Blocks, base: Blocks, mayHoldOurs: boolean): void;
  /** Takes in the whole page as it was just read, and gives its text to `PageText.receive`. */
  receive(stored: PageRecord): void;
}

const MOST_ATTEMPTS = 5;
const FOLLOW_DELAY_MS = 300;
const LONGEST_FOLLOW_DELAY_MS = 30_000;

/** Databases and pages are changed on screens of their own. */
const isOwnRow = ({ type }: { type: string }) => !['page', 'database', 'database_row'].includes(type);

const asPatch = (changes: RowChanges): JsonRecord =>
  changes.upsert.length + changes.remove.length > 0 ? { block_changes: changes } : {};

/** The text goes out as it stands, under a name of its own. Only what is saved along with it must not be stored twice. */
const nameBesideText = ({ content, updated_at, metadata, ...fields }: JsonRecord, change?: NamedChange) =>
  Object.keys({ ...fields, ...asRecord(metadata) }).length > 0 ? { change } : {};

type Adapt = (block: EditorBlock) => EditorBlock;

const isLater = (one: string, other: string) => Date.parse(one) > Date.parse(other);

/**
 * Keeps the text of a page whole that is open in several places. Each save has a name and says which one it was made from.
 * The server refuses it when others have written since: then their words are taken in first. The page tells which saves it
 * holds, so a window whose answer got lost knows its own words again.
 */
export class PageText {
  readonly #pageId: string;
  readonly #window = generateUuid().slice(-12);
  /** The text that the server held when this window last knew, the save that it came with, and its revision. */
  #common: Blocks;
  #from: SaveName | null;
  #revision: string;
  /** The latest revision that the server told of. */
  #announced = '';
  /** Others have written, without a notice so far. */
  #mustRead = false;
  #count = 0;
  /** The texts that were sent, by their numbers, and may be stored with only the answer lost. */
  readonly #unanswered = new Map<number, () => Blocks>();
  /** The blocks that are rows on the server, and those that a save without an answer may have written or removed. */
  #rows = new Set<string>();
  #uncertainRows = new Set<string>();
  #adapt: Adapt = (block) => block;
  #isSaving = false;
  #isOpen = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly open: OpenText,
    loaded: PageRecord,
  ) {
    this.#pageId = loaded.id;
    this.#common = open.blocks;
    this.#from = readSaves(loaded.saves)[0] ?? null;
    this.#revision = loaded.updated_at;
    this.#readRows(loaded);
  }

  /** Follows what others write, for as long as a screen shows the page. */
  follow(): () => void {
    this.#isOpen = true;
    const leave = subscribeToTable(
      { channel: `page-text:${this.#pageId}`, table: 'blocks', event: 'UPDATE', filter: `id=eq.${this.#pageId}` },
      this.#hear,
      (wasLost) => {
        if (wasLost) this.#followSoon();
        else void this.#checkRevision();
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
  }

  /** Whether a block holds something that the server does not have yet. */
  isUnsaved(block: EditorBlock): boolean {
    return !this.#common.some((stored) => stored === block || (stored.id === block.id && isSame(stored, block)));
  }

  save = async (patch: JsonRecord, change?: NamedChange): Promise<PageRecord> => {
    if (!('content' in patch)) return updatePage(this.#pageId, patch, { change });
    const options = nameBesideText(patch, change);
    // Too long for this server as a whole, the text is stored block by block.
    if (patch.content === undefined) return this.#sendWithRows(patch, this.#findRowChanges(this.open.blocks), options);
    // A window that was hidden meanwhile has stored it.
    const isStored = this.open.blocks === this.#common && this.#unanswered.size === 0;
    if (isStored) return updatePage(this.#pageId, { ...patch, content: undefined }, options);
    this.#isSaving = true;
    try {
      for (let attempt = 1; ; attempt += 1) {
        if (this.#isOutdated) await this.#catchUp();
        try {
          return await this.#send(patch, options);
        } catch (error) {
          if (!isUpdateConflict(error) || attempt === MOST_ATTEMPTS) throw error;
          this.#mustRead = true;
        }
      }
    } finally {
      this.#isSaving = false;
      if (this.#isOutdated) this.#followSoon();
    }
  };

  /**
   * Saves beside any other save, for a window that may be gone before an answer comes. The server lays the text together
   * with what others have written, as nobody may be left here to do it. `waited` tells for how many milliseconds blocks
   * have waited, by their ids.
   */
  saveLast = (patch: JsonRecord, change?: NamedChange, waited?: JsonRecord): Promise<PageRecord> => {
    if (!('content' in patch)) return updatePage(this.#pageId, patch, { change, keepalive: true });
    const sent = [...this.#unanswered.values()].map((read) => read());
    const text_base = [this.#common, ...sent].map((base) => packTextBase(base, this.open.blocks));
    const last = { ...patch, text_base, text_waited: waited, sent_saves: [...this.#unanswered.keys()] };
    return this.#send(outlivesWindow(last) ? last : patch, { ...nameBesideText(patch, change), keepalive: true });
  };

  async #send(patch: JsonRecord, options: SendOptions): Promise<PageRecord> {
    const { blocks } = this.open;
    const rows = this.#findRowChanges(blocks);
    this.#count += 1;
    const save: SaveName = [this.#window, this.#count];
    this.#unanswered.set(this.#count, () => blocks);
    // Older servers go by the revision.
    const made = { save, text_from: this.#from, expected_updated_at: this.#revision };
    const page = await this.#sendWithRows({ ...patch, ...made, content: blocksToJson(blocks) }, rows, options);
    const saves = readSaves(page.saves ?? [save]);
    // Another answer may have told more.
    const stored = this.#unanswered.get(save[1])?.();
    if (!stored) return page;
    if (!isSameSave(saves[0], save)) {
      // It was laid together with the words of others, or they have written since.
      this.#mustRead = true;
      return page;
    }
    for (const { id } of rows.upsert.filter(isOwnRow)) this.#rows.add(id);
    for (const id of rows.remove) this.#rows.delete(id);
    this.#know(stored, saves, page.updated_at);
    if (this.#unanswered.size === 0) this.#uncertainRows.clear();
    return page;
  }

  async #sendWithRows(patch: JsonRecord, rows: RowChanges, options: SendOptions): Promise<PageRecord> {
    for (const { id } of rows.upsert) this.#uncertainRows.add(id);
    const page = await updatePage(this.#pageId, { ...patch, ...asPatch(rows) }, options);
    if (asRecord(page).block_changes_saved !== true) await writeRows(rows, this.#pageId);
    return page;
  }

  #know(text: Blocks, saves: readonly SaveName[], revision: string): void {
    this.#common = text;
    this.#from = saves[0] ?? null;
    this.#revision = revision;
    const last = lastSaveOf(saves, this.#window);
    for (const number of this.#unanswered.keys()) if (number <= last) this.#unanswered.delete(number);
  }

  #findRowChanges(blocks: Blocks): RowChanges {
    return findRowChanges(this.#common, blocks, { ids: this.#rows, uncertain: this.#uncertainRows });
  }

  #readRows({ children = [] }: PageRecord): void {
    this.#rows = new Set(children.filter(isOwnRow).map(({ id }) => id));
  }

  /** The page came from the server, with its text. */
  receive(stored: PageRecord): void {
    // While a save runs, it may hold that one already, or not yet.
    if (this.#isSaving) this.#note(stored.updated_at);
    // Otherwise it was read before the last save of this window.
    else if (!isLater(this.#revision, stored.updated_at)) this.#takeIn(stored);
  }

  #takeIn(stored: PageRecord): void {
    const saves = readSaves(stored.saves);
    const isKnown = stored.saves !== undefined;
    const text = withKnownIds(blocksOfPage(stored), this.#common, stored.content ?? '');
    const own = this.#unanswered.get(lastSaveOf(saves, this.#window))?.();
    // After a backup was restored, nobody has removed what it lacks.
    const base = own ?? (isKnown && !isMadeFrom(saves, this.#from) ? [] : this.#common);
    const mayHoldOurs = !isKnown && this.#unanswered.size > 0;
    const [from, there] = [base.map(this.#adapt), text.map(this.#adapt)];
    this.open.merge(stored, there, from, mayHoldOurs);
    this.#know(text, saves, stored.updated_at);
    // What was sent and is not in it yet will be stored together with it.
    for (const [number, read] of this.#unanswered) {
      this.#unanswered.set(number, () => mergeTexts(from, read(), there, mayHoldOurs));
    }
    this.#readRows(stored);
    this.#mustRead = false;
    // More may have been written while it was on its way.
    if (!this.#isOutdated) clearTimeout(this.#timer);
  }

  async #catchUp(): Promise<void> {
    const from = this.#from;
    const stored = await getPageViaApi(this.#pageId);
    // Otherwise the answer to another save has told more.
    if (from === this.#from) this.#takeIn(stored);
  }

  #hear = ({ new: now }: TableChange): void => {
    const revision = String(now.updated_at);
    const [latest = null] = readSaves(now.saves);
    if (!isLater(revision, this.#revision) || latest?.[0] === this.#window) return;
    // Opening a page, for one, leaves its text alone.
    if (now.saves !== undefined && isSameSave(latest, this.#from)) return;
    this.#note(revision);
    this.#followSoon();
  };

  /** Also done on return to the window: a sleeping device loses its connection, which can take minutes to notice. */
  #checkRevision = async (): Promise<void> => {
    if (globalThis.document?.visibilityState === 'hidden') return;
    const { data } = await BackendClient.from<PageRecord>('blocks')
      .select('updated_at')
      .eq('id', this.#pageId)
      .maybeSingle();
    if (!data || !isLater(data.updated_at, this.#revision) || !this.#isOpen) return;
    this.#note(data.updated_at);
    this.#followSoon();
  };

  #note(revision: string): void {
    if (!isLater(this.#announced, revision)) this.#announced = revision;
  }

  get #isOutdated(): boolean {
    return this.#mustRead || isLater(this.#announced, this.#revision);
  }

  #followSoon(delayMs = FOLLOW_DELAY_MS): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(async () => {
      if (this.#isSaving) {
        this.#followSoon();
        return;
      }
      try {
        this.open.receive(await getPageViaApi(this.#pageId));
      } catch (error) {
        logger.warn('[PageText] What others wrote could not be read yet:', this.#pageId, error);
        // No further notice may come, so the window would keep its old text.
        if (this.#isOpen) this.#followSoon(Math.min(2 * delayMs, LONGEST_FOLLOW_DELAY_MS));
      }
    }, delayMs);
  }
}
