import type { JsonRecord } from '../../shared/records';

/** A record, or a function that builds it when the save starts; null when nothing is left to save. */
export type SavePayload = JsonRecord | ((id: string) => JsonRecord | null);

/** What the editor needs of the queue that writes an open page. */
export interface SaveQueue {
  enqueueBlockCreation(blockId: string, payload: SavePayload): void;
  enqueueBlockUpdate(blockId: string, payload: SavePayload): void;
  enqueueBlockDeletion(blockId: string): void;
  forgetBlocks(blockIds: readonly string[]): void;
  /** Whether a write of the block waits or is on its way. */
  holdsBlock(blockId: string): boolean;
  /** Whether that write creates the block, which may not be stored yet. */
  createsBlock(blockId: string): boolean;
  enqueuePageMetaUpdate(payload: SavePayload): void;
  /** True when everything queued was written. */
  flushQueue(): Promise<boolean>;
  /** Waits until everything queued was written, however often that has to be tried. */
  whenSaved(): Promise<void>;
}
