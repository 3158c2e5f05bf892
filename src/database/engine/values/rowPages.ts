import type { SchemaProperty } from '../../../shared/databaseTypes';
import { isOneOf } from '../../../shared/objects';

/* What pages need to know of a database before its values are read. */

export const getTitlePropertyId = (schema: readonly SchemaProperty[] | null): string =>
  schema?.find(({ property_type, property_id }) => property_type === 'title' || property_id === 'title')?.property_id ??
  'title';

export const ROW_OPEN_MODES = ['side_peek', 'center_peek', 'full_page'] as const;
export type RowOpenMode = (typeof ROW_OPEN_MODES)[number];

/** How a row opens; the native Android app has room for full pages only. */
export function resolveRowOpenMode({
  requestedOpenMode,
  isNativeAndroid = false,
}: {
  requestedOpenMode?: unknown;
  isNativeAndroid?: boolean;
}): RowOpenMode {
  if (isNativeAndroid) return 'full_page';
  return isOneOf(ROW_OPEN_MODES, requestedOpenMode) ? requestedOpenMode : 'side_peek';
}

/** A row opens as a full page only on a user action, never programmatically. */
export function canOpenFullPage({
  openMode = 'side_peek',
  event,
}: {
  openMode?: string;
  event?: { isTrusted?: boolean; nativeEvent?: { isTrusted?: boolean } } | null;
}): boolean {
  return openMode === 'full_page' && Boolean(event?.isTrusted || event?.nativeEvent?.isTrusted);
}
