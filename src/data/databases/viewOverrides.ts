/*
 * Keeps one patch per view id in two places: a map in memory and a single JSON object in local
 * storage. A lookup asks the map first and copies what it finds in storage into it. Adding merges
 * the patch onto the earlier one and writes both places, and removing clears both. Storage errors
 * are logged and swallowed, so the map still works alone.
 */
import { registerAccountCache } from '../../core/accountCaches';
import { logger } from '../../shared/logger';
import type { ViewPatch } from './DatabaseViewService';

/** View changes that could not be saved, kept on this device until a save succeeds. */
const STORAGE_KEY = 'talvoMindra.databaseViewOverrides';

/** An in-memory copy, for browsers that block local storage. */
const held = new Map<string, ViewPatch>();
registerAccountCache(() => held.clear());

function readAll(): Record<string, ViewPatch | undefined> {
  if (typeof localStorage === 'undefined') return {};
  try {
    const stored: Record<string, ViewPatch | undefined> | null = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}');
    // The stored text `null` parses without an error, so it has to be turned into an empty record
    // here.
    return stored ?? {};
  } catch (error) {
    logger.warn('Failed to read local database view overrides:', error);
    return {};
  }
}

function writeAll(overrides: Record<string, ViewPatch | undefined>): void {
  if (typeof localStorage === 'undefined') return;
  try {
    if (Object.keys(overrides).length === 0) localStorage.removeItem(STORAGE_KEY);
    else localStorage.setItem(STORAGE_KEY, JSON.stringify(overrides));
  } catch (error) {
    logger.warn('Failed to write local database view overrides:', error);
  }
}

/** Merges a patch into a view; `config` is merged key by key. */
export function mergeView<View extends ViewPatch>(view: View, patch: ViewPatch): View {
  const merged = { ...view, ...patch };
  // The spread above would replace `config` as a whole: `{a: 1}` patched with `{b: 2}` must give
  // both keys. When neither side has a config, none is added.
  if (view.config || patch.config) merged.config = { ...view.config, ...patch.config };
  return merged;
}

export function findViewOverride(viewId: string): ViewPatch | undefined {
  const override = held.get(viewId) ?? readAll()[viewId];
  if (override) held.set(viewId, override);
  return override;
}

export function addViewOverride(viewId: string, patch: ViewPatch): void {
  // The flag comes last, so that no patch can switch it off.
  const override = { ...mergeView(findViewOverride(viewId) ?? {}, patch), is_local_only: true };
  held.set(viewId, override);
  writeAll({ ...readAll(), [viewId]: override });
}

export function removeViewOverride(viewId: string): void {
  held.delete(viewId);
  const { [viewId]: override, ...others } = readAll();
  if (override) writeAll(others);
}
