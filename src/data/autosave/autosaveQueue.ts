import { ApiError } from '../../core/backend/apiRequest';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import {
  AUTOSAVE_DEFAULTS,
  type AutosaveEntry,
  addPayload,
  dropOversizedContentSnapshot,
  foldBlockEntries,
  LONGEST_WAIT_MS,
  mergePageMetaPayload,
  type PayloadSource,
  traceTypedTexts,
} from './autosaveRules';
import type { BlockChanges } from './blockWriter';
import { isUnreachable, RECONNECT_INTERVAL_MS } from './reconnect';

export interface AutosaveServices {
  /**
   * Saves the changed blocks, and with them a page patch where there is one. Call `takeBlocks` for each request, together
   * with reading the page's text: it gives the changes up to that moment. With `isLeaving`, the window may be gone before
   * any answer comes.
   */
  save(patch: JsonRecord | null, takeBlocks: () => BlockChanges, isLeaving: boolean): Promise<unknown>;
  /** Throws when the signed-in person is not the one who made the edits. */
  authorize?(): Promise<void>;
}

export interface AutosaveClock {
  now(): number;
  /** Gives the function that cancels it. */
  after(milliseconds: number, run: () => void): () => void;
}

export interface AutosaveTelemetry {
  onStart?(commit: { queueSize: number; blockIds: string[] }): void;
  onSuccess?(commit: { durationMs: number; blockIds: string[] }): void;
  onRetry?(attempt: { blockId: string; retryCount: number; error: string }): void;
  onFailure?(attempt: { blockId: string; error: string }): void;
}

export interface AutosaveOptions {
  debounceMs?: number;
  maxRetries?: number | null;
  telemetry?: AutosaveTelemetry;
  /** Asked before each commit; false puts it off. */
  shouldGateCommit?: () => Promise<boolean>;
}

/** "Saved" may be shown when nothing is pending, nothing is being saved and there is no error. */
export interface AutosaveState {
  /** Blocks with unsaved changes, plus one for the page itself. */
  pendingCount: number;
  isSaving: boolean;
  lastError: string | null;
}

const PAGE_META = 'page-meta';
const UNKNOWN_ERROR = 'Unknown autosave error';
export const PAGE_TOO_LONG = 'This page is too long to save as a whole. Move a part of it to another page.';
export const PAGE_GONE = 'This page no longer exists on the server.';

/** Without further edits a failed save is tried again after such waits. */
const FIRST_REPEAT_MS = 10_000;
const LONGEST_REPEAT_MS = 15_000;

const systemClock: AutosaveClock = {
  now: () => Date.now(),
  after: (milliseconds, run) => {
    const timer = setTimeout(run, milliseconds);
    return () => clearTimeout(timer);
  },
};

const isPageGone = (error: unknown) => error instanceof ApiError && error.status === 404 && error.code === 'not_found';

const messageOf = (error: unknown) => (isPageGone(error) ? PAGE_GONE : errorText(error, UNKNOWN_ERROR));

function isRefusedForSize(error: unknown): boolean {
  return typeof error === 'object' && error !== null && 'status' in error && error.status === 413;
}

function resolve(source: PayloadSource, id: string): JsonRecord | null {
  return typeof source === 'function' ? source(id) : source;
}

/** A block's payload as one record; null when its sources say that nothing is left to save. */
function resolveBlock({ payloads, blockId }: AutosaveEntry): JsonRecord | null {
  const records = payloads.flatMap((source) => resolve(source, blockId) ?? []);
  return records.length === 0 ? null : Object.assign({}, ...records);
}

function resolvePage(payloads: readonly PayloadSource[], pageId: string): JsonRecord {
  return payloads.reduce<JsonRecord>(
    (merged, source) => mergePageMetaPayload(merged, resolve(source, pageId) ?? {}),
    {},
  );
}

/** The entries with their payloads built now; without those that have nothing left to save. */
const buildEntries = (entries: Iterable<AutosaveEntry>): AutosaveEntry[] =>
  [...entries].flatMap((entry) => {
    const payload = entry.operation === 'delete' ? {} : resolveBlock(entry);
    return payload ? { ...entry, payloads: [payload] } : [];
  });

const toChanges = (built: readonly AutosaveEntry[]): BlockChanges => ({
  written: built.flatMap((entry) => {
    const { blockId, operation, mayExist } = entry;
    return operation === 'delete' ? [] : { blockId, operation, payload: resolveBlock(entry) ?? {}, mayExist };
  }),
  removed: built.flatMap(({ blockId, operation }) => (operation === 'delete' ? blockId : [])),
});

/**
 * Saves the edits of one page. Edits of the same block are folded together; after a pause everything is written in
 * one pass. What could not be written stays queued, whatever happens.
 */
export class AutosaveQueue {
  readonly pageId: string;
  readonly #services: AutosaveServices;
  readonly #clock: AutosaveClock;
  #options: AutosaveOptions = {};

  /** In the order in which each block was first changed. */
  #blocks = new Map<string, AutosaveEntry>();
  #page: readonly PayloadSource[] | null = null;
  /** What the running commit has written or is writing; it returns to the queue when the commit fails. */
  #inFlightBlocks = new Map<string, AutosaveEntry>();
  #inFlightPage: readonly PayloadSource[] | null = null;
  /** Attempts since the last save that succeeded. */
  #failures = 0;

  #lastCommit: Promise<boolean> = Promise.resolve(true);
  #nextCommit: Promise<boolean> | null = null;
  #cancelTimer: (() => void) | null = null;
  #waitingSince: number | null = null;
  #endWait: (() => void) | null = null;
  #repeatMs = FIRST_REPEAT_MS;

  #isSaving = false;
  #lastError: string | null = null;
  #state: AutosaveState = { pendingCount: 0, isSaving: false, lastError: null };
  readonly #listeners = new Set<() => void>();

  constructor(pageId: string, services: AutosaveServices, clock: AutosaveClock = systemClock) {
    this.pageId = pageId;
    this.#services = services;
    this.#clock = clock;
  }

  configure(options: AutosaveOptions): void {
    this.#options = options;
  }

  /** A payload may be a function: it is called when the save starts. Queue the same one again, not a new one. */
  enqueueBlockCreation = (blockId: string, input: PayloadSource): void => {
    this.#enqueueBlock({ blockId, operation: 'create', payloads: [input] });
  };

  enqueueBlockUpdate = (blockId: string, patch: PayloadSource): void => {
    this.#enqueueBlock({ blockId, operation: 'update', payloads: [patch] });
  };

  enqueueBlockDeletion = (blockId: string): void => {
    this.#enqueueBlock({ blockId, operation: 'delete', payloads: [] });
  };

  /** Another window has removed these blocks. A change of one, sent or sent again, would bring its row back. */
  forgetBlocks = (blockIds: readonly string[]): void => {
    for (const blocks of [this.#blocks, this.#inFlightBlocks]) {
      for (const id of blockIds) if (blocks.get(id)?.operation !== 'delete') blocks.delete(id);
    }
    this.#publish();
  };

  holdsBlock = (blockId: string): boolean => this.#blocks.has(blockId) || this.#inFlightBlocks.has(blockId);

  createsBlock = (blockId: string): boolean =>
    [this.#blocks, this.#inFlightBlocks].some((blocks) => blocks.get(blockId)?.operation === 'create');

  /** Whether a value of the page, such as its title, waits or is on its way. */
  holdsField(key: string): boolean {
    const sources = [...(this.#inFlightPage ?? []), ...(this.#page ?? [])];
    return sources.some(
      (source) =>
        typeof source !== 'function' &&
        [source, source.properties, source.metadata].some((part) => key in asRecord(part)),
    );
  }

  enqueuePageMetaUpdate = (patch: PayloadSource): void => {
    const queued = this.#page ?? [];
    if (typeof patch !== 'function') traceTypedTexts([...(this.#inFlightPage ?? []), ...queued], patch);
    this.#page = addPayload(queued, patch);
    this.#changed();
  };

  /**
   * Saves what is queued, after the save that is running; true when all of it was written. With `isLeaving`, the window
   * may be gone before any answer comes.
   */
  flushQueue = (isLeaving = false): Promise<boolean> => {
    this.#cancelTimer?.();
    this.#cancelTimer = null;
    this.#waitingSince = null;
    if (!this.#nextCommit) {
      const commit = this.#lastCommit.then(() => {
        this.#nextCommit = null;
        return this.#commit(isLeaving);
      });
      this.#nextCommit = commit;
      this.#lastCommit = commit;
    }
    return this.#nextCommit;
  };

  /** Waits until nothing is left to save, without asking the server more often than the queue does by itself. */
  whenSaved = (): Promise<void> =>
    new Promise((resolve) => {
      const check = () => {
        if (this.#state.pendingCount > 0) return;
        leave();
        resolve();
      };
      const leave = this.subscribe(check);
      check();
    });

  /** The connection may be back: ends a wait between two attempts, or starts a save when the last one failed. */
  retry = (): void => {
    if (this.#endWait) this.#endWait();
    else if (this.#lastError && !this.#isSaving) void this.flushQueue();
  };

  getState = (): AutosaveState => this.#state;

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** Everything that the server may not have yet; null when that is nothing. */
  unsavedEdits(): { page: JsonRecord | null; blocks: BlockChanges } | null {
    if (this.#state.pendingCount === 0) return null;
    const patches = [...(this.#inFlightPage ?? []), ...(this.#page ?? [])];
    return {
      page: patches.length > 0 ? resolvePage(patches, this.pageId) : null,
      blocks: toChanges(buildEntries(this.#mergedEntries().values())),
    };
  }

  /** Forgets what is queued, once it is stored somewhere else. Call it between two saves. */
  discard(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = null;
    this.#blocks.clear();
    this.#page = null;
    this.#end(null);
  }

  #enqueueBlock(next: AutosaveEntry): void {
    const { blockId } = next;
    const entry = foldBlockEntries(this.#blocks.get(blockId), next, this.#inFlightBlocks.has(blockId));
    if (entry) this.#blocks.set(blockId, entry);
    else this.#blocks.delete(blockId);
    this.#changed();
  }

  #changed(): void {
    const { debounceMs = AUTOSAVE_DEFAULTS.debounceMs } = this.#options;
    const now = this.#clock.now();
    this.#waitingSince ??= now;
    this.#saveAfter(Math.max(0, Math.min(debounceMs, this.#waitingSince + LONGEST_WAIT_MS - now)));
    this.#publish();
  }

  #saveAfter(milliseconds: number): void {
    this.#cancelTimer?.();
    this.#cancelTimer = this.#clock.after(milliseconds, () => void this.flushQueue());
  }

  async #commit(isLeaving: boolean): Promise<boolean> {
    if (!this.pageId) return false;
    if (this.#blocks.size === 0 && !this.#page) return true;
    if (!(await this.#mayCommit())) return false;
    const reported = [...this.#blocks.keys(), ...(this.#page ? [PAGE_META] : [])];
    const startedAt = this.#clock.now();
    this.#isSaving = true;
    this.#publish();
    this.#report(({ onStart }) => onStart?.({ queueSize: reported.length, blockIds: reported }));
    let notStored: string | null = null;
    try {
      await this.#services.authorize?.();
      notStored = await this.#save(isLeaving, reported.at(-1) ?? PAGE_META);
    } catch (error) {
      logger.error('useAutosaveQueue flush error', error);
      this.#requeueInFlight();
      this.#end(messageOf(error));
      this.#saveAfterFailure(error);
      return false;
    }
    this.#inFlightBlocks.clear();
    this.#inFlightPage = null;
    this.#repeatMs = FIRST_REPEAT_MS;
    this.#end(notStored);
    if (notStored) return false;
    const durationMs = this.#clock.now() - startedAt;
    this.#report(({ onSuccess }) => onSuccess?.({ durationMs, blockIds: reported }));
    return true;
  }

  async #mayCommit(): Promise<boolean> {
    try {
      if ((await this.#options.shouldGateCommit?.()) !== false) return true;
      logger.warn('useAutosaveQueue: commit gated by presence or conflict');
    } catch (error) {
      logger.error('useAutosaveQueue: whether to commit could not be found out', error);
    }
    return false;
  }

  #end(lastError: string | null): void {
    this.#isSaving = false;
    this.#lastError = lastError;
    this.#publish();
  }

  /** No further edit may come to start a save. A server that refuses is asked with exponential backoff. */
  #saveAfterFailure(error: unknown): void {
    if (this.#cancelTimer) return;
    if (isUnreachable(error)) {
      this.#saveAfter(RECONNECT_INTERVAL_MS);
      return;
    }
    this.#saveAfter(this.#repeatMs);
    this.#repeatMs = Math.min(this.#repeatMs * 2, LONGEST_REPEAT_MS);
  }

  readonly #takeBlocks = (): BlockChanges => {
    const taken = buildEntries(this.#mergedEntries().values());
    this.#blocks.clear();
    this.#inFlightBlocks = new Map(taken.map((entry) => [entry.blockId, entry]));
    return toChanges(taken);
  };

  /** Gives the reason when a part of the page could not be stored and stays queued. */
  async #save(isLeaving: boolean, reportedId: string): Promise<string | null> {
    const patch = this.#page && resolvePage(this.#page, this.pageId);
    this.#inFlightPage = patch && [patch];
    this.#page = null;
    let sent = patch;
    const save = () => this.#services.save(sent, this.#takeBlocks, isLeaving);
    await this.#attempt(reportedId, async () => {
      try {
        await save();
      } catch (error) {
        const shorter = sent && isRefusedForSize(error) ? dropOversizedContentSnapshot(sent) : sent;
        if (shorter === sent) throw error;
        sent = shorter;
        await save();
      }
    });
    if (sent === patch) return null;
    this.#page = [{ content: patch?.content }, ...(this.#page ?? [])];
    return PAGE_TOO_LONG;
  }

  async #attempt(blockId: string, save: () => Promise<unknown>): Promise<void> {
    const { maxRetries } = this.#options;
    for (;;) {
      try {
        await save();
        this.#failures = 0;
        return;
      } catch (error) {
        this.#failures += 1;
        const retryCount = this.#failures;
        if (retryCount >= (maxRetries ?? AUTOSAVE_DEFAULTS.maxRetries) || isPageGone(error)) {
          this.#report(({ onFailure }) => onFailure?.({ blockId, error: messageOf(error) }));
          throw error;
        }
        this.#report(({ onRetry }) => onRetry?.({ blockId, retryCount, error: messageOf(error) }));
        await this.#wait(Math.min(2000 * retryCount, 5000));
      }
    }
  }

  #wait(milliseconds: number): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        cancel();
        this.#endWait = null;
        resolve();
      };
      const cancel = this.#clock.after(milliseconds, end);
      this.#endWait = end;
    });
  }

  /** In-flight and queued changes as one list, older ones first. */
  #mergedEntries(): Map<string, AutosaveEntry> {
    const joined = new Map<string, AutosaveEntry>();
    for (const [blockId, taken] of this.#inFlightBlocks) {
      const newer = this.#blocks.get(blockId);
      // Whether the failed write took effect is unknown.
      const older = { ...taken, mayExist: taken.operation === 'create' };
      const entry = newer ? foldBlockEntries(older, newer, true) : older;
      if (entry) joined.set(blockId, entry);
    }
    for (const [blockId, entry] of this.#blocks) if (!this.#inFlightBlocks.has(blockId)) joined.set(blockId, entry);
    return joined;
  }

  #requeueInFlight(): void {
    this.#blocks = this.#mergedEntries();
    this.#inFlightBlocks.clear();
    if (this.#inFlightPage) this.#page = [...this.#inFlightPage, ...(this.#page ?? [])];
    this.#inFlightPage = null;
  }

  #publish(): void {
    let blockCount = this.#blocks.size;
    for (const blockId of this.#inFlightBlocks.keys()) if (!this.#blocks.has(blockId)) blockCount += 1;
    const next: AutosaveState = {
      pendingCount: blockCount + (this.#page || this.#inFlightPage ? 1 : 0),
      isSaving: this.#isSaving,
      lastError: this.#lastError,
    };
    const { pendingCount, isSaving, lastError } = this.#state;
    if (pendingCount === next.pendingCount && isSaving === next.isSaving && lastError === next.lastError) return;
    this.#state = next;
    for (const listener of this.#listeners) listener();
  }

  #report(report: (telemetry: AutosaveTelemetry) => void): void {
    try {
      report(this.#options.telemetry ?? {});
    } catch (error) {
      logger.warn('useAutosaveQueue telemetry handler error', error);
    }
  }
}
