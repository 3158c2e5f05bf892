import { ApiError } from '../../core/backend/apiRequest';
import type { NamedChange } from '../../core/backend/changeNames';
import { errorText } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import {
  AUTOSAVE_DEFAULTS,
  addPayload,
  dropOversizedContentSnapshot,
  LONGEST_WAIT_MS,
  mergePageMetaPayload,
  nameSentFields,
  type PayloadSource,
} from './autosaveRules';
import { isUnreachable, RECONNECT_INTERVAL_MS } from './reconnect';

export interface AutosaveServices {
  save(patch: JsonRecord, change: NamedChange): Promise<unknown>;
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
  /** One while the page has unsaved changes. */
  pendingCount: number;
  isSaving: boolean;
  lastError: string | null;
}

/** What goes out as one change. */
interface SentPatch extends NamedChange {
  patch: JsonRecord;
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

const resolvePage = (payloads: readonly PayloadSource[]): JsonRecord =>
  payloads.reduce<JsonRecord>(
    (merged, source) => mergePageMetaPayload(merged, typeof source === 'function' ? source() : source),
    {},
  );

/**
 * Saves the edits of one page. They are folded together, and after a pause everything is written in one pass. What could
 * not be written stays queued, whatever happens.
 */
export class AutosaveQueue {
  readonly pageId: string;
  readonly #services: AutosaveServices;
  readonly #clock: AutosaveClock;
  #options: AutosaveOptions = {};

  #page: readonly PayloadSource[] | null = null;
  /**
   * What is on its way. Without an answer it may be stored: then it is sent again as it was, before anything newer. It
   * returns to the queue when the server refuses it.
   */
  #sent: SentPatch | null = null;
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

  /** Whether a value of the page, such as its title, waits or is on its way. */
  holdsField(key: string): boolean {
    return this.#unsaved.some(
      (source) =>
        typeof source !== 'function' &&
        [source, source.properties, source.metadata].some((part) => key in asRecord(part)),
    );
  }

  /** A patch may be a function: it is called when the save starts. Queue the same one again, not a new one. */
  enqueuePageMetaUpdate = (patch: PayloadSource): void => {
    this.#page = addPayload(this.#page ?? [], patch);
    this.#changed();
  };

  /** Saves what is queued, after the save that is running; true when all of it was written. */
  flushQueue = (): Promise<boolean> => {
    this.#cancelTimer?.();
    this.#cancelTimer = null;
    this.#waitingSince = null;
    if (!this.#nextCommit) {
      const commit = this.#lastCommit.then(() => {
        this.#nextCommit = null;
        return this.#commit();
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

  /** Everything that the server may not have yet, as one change to be sent at once; null when that is nothing. */
  sendUnsaved(): SentPatch | null {
    if (!this.#page) return this.#sent;
    const [earlier, patch] = [this.#sent, this.#takePage()];
    this.#sent = { name: generateUuid(), patch };
    if (earlier) {
      this.#sent.patch = mergePageMetaPayload(earlier.patch, patch);
      this.#sent.replaced = [earlier.name, ...(earlier.replaced ?? [])];
      this.#sent.sentIn = nameSentFields(earlier, patch);
    }
    return this.#sent;
  }

  /** Forgets what is queued, once it is stored somewhere else. Call it between two saves. */
  discard(): void {
    this.#cancelTimer?.();
    this.#cancelTimer = null;
    this.#page = null;
    this.#sent = null;
    this.#end(null);
  }

  get #unsaved(): readonly PayloadSource[] {
    return [...(this.#sent ? [this.#sent.patch] : []), ...(this.#page ?? [])];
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

  async #commit(): Promise<boolean> {
    if (!this.pageId) return false;
    if (!this.#sent && !this.#page) return true;
    if (!(await this.#mayCommit())) return false;
    const startedAt = this.#clock.now();
    this.#isSaving = true;
    this.#publish();
    this.#report(({ onStart }) => onStart?.({ queueSize: 1, blockIds: [PAGE_META] }));
    let notStored: string | null = null;
    try {
      if (this.#sent) notStored = await this.#save(this.#sent);
      if (this.#page && !notStored) notStored = await this.#save({ name: generateUuid(), patch: this.#takePage() });
    } catch (error) {
      logger.error('useAutosaveQueue flush error', error);
      this.#end(messageOf(error));
      this.#saveAfterFailure(error);
      return false;
    }
    this.#repeatMs = FIRST_REPEAT_MS;
    this.#end(notStored);
    // The window was hidden meanwhile, and has sent more.
    if (this.#sent && !this.#cancelTimer) this.#saveAfter(AUTOSAVE_DEFAULTS.debounceMs);
    if (notStored) return false;
    const durationMs = this.#clock.now() - startedAt;
    this.#report(({ onSuccess }) => onSuccess?.({ durationMs, blockIds: [PAGE_META] }));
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

  #takePage(): JsonRecord {
    const patch = resolvePage(this.#page ?? []);
    this.#page = null;
    return patch;
  }

  /** Gives the reason when a part of the page could not be stored and stays queued. */
  async #save(change: SentPatch): Promise<string | null> {
    this.#sent = change;
    let sent = change.patch;
    try {
      await this.#attempt(async () => {
        try {
          await this.#services.save(sent, change);
        } catch (error) {
          const shorter = isRefusedForSize(error) ? dropOversizedContentSnapshot(sent) : sent;
          if (shorter === sent) throw error;
          sent = shorter;
          await this.#services.save(sent, change);
        }
      });
    } catch (error) {
      if (!isUnreachable(error)) this.#settle(change, change.patch);
      throw error;
    }
    const isWhole = sent === change.patch;
    this.#settle(change, isWhole ? null : { content: change.patch.content });
    return isWhole ? null : PAGE_TOO_LONG;
  }

  /** The server has answered; what it did not take returns to the queue. */
  #settle(change: SentPatch, rest: JsonRecord | null): void {
    if (this.#sent !== change) return;
    this.#sent = null;
    if (rest) this.#page = [rest, ...(this.#page ?? [])];
  }

  async #attempt(save: () => Promise<unknown>): Promise<void> {
    const { maxRetries } = this.#options;
    const blockId = PAGE_META;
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

  #publish(): void {
    const next: AutosaveState = {
      pendingCount: this.#page || this.#sent ? 1 : 0,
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
