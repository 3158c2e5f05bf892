import { localStore } from '../../core/safeStorage';
import { asRecord } from '../../shared/json';
import type { PageEditor } from '../page/pageEditor';

/*
 * The proportions of images whose blocks record none (such as older ones), as this device saw
 * them. They are kept here and not in the block, because looking at a page must not count as an edit.
 */

const KEY = 'talvomindra.imageRatios';
const MAX_KEPT = 1000;

let ratios: Map<string, unknown> | undefined;

function load(): Map<string, unknown> {
  ratios ??= new Map(Object.entries(asRecord(localStore.getJson(KEY))));
  return ratios;
}

export function getSeenRatio(blockId: string): number | null {
  const ratio = load().get(blockId);
  return typeof ratio === 'number' && ratio > 0 ? ratio : null;
}

export function rememberRatio(blockId: string, ratio: number | null): void {
  if (ratio === null || ratio === getSeenRatio(blockId)) return;
  localStore.setJson(KEY, Object.fromEntries([...load().set(blockId, ratio)].slice(-MAX_KEPT)));
}

const justAdded = new WeakMap<PageEditor, Set<string>>();

/** The images added by address since the page was opened. Their first load is part of that edit. */
export function addedByAddress(editor: PageEditor): Set<string> {
  const ids = justAdded.get(editor) ?? new Set();
  justAdded.set(editor, ids);
  return ids;
}
