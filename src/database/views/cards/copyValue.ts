import type { Notifications } from '../../../core/notices/NotificationProvider';
import { TEXT_FIELD } from '../../../kit/hand/keyOwner';
import { copyTextToClipboard } from '../../../platform/clipboard';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { numberFieldText } from '../../cells/values/numberFields';
import { decimalSignOf } from '../../engine/values/numberText';
import { readTypedNumber } from '../../engine/values/typedNumbers';
import { getPropertyValue } from '../../engine/values/values';
import { lineOf } from './rowText';

type Pressed = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey' | 'target' | 'preventDefault'>;

/**
 * What a value shows. A number that would be read as another one, as "1.234" where a comma begins decimals, is copied as its
 * field shows it.
 */
function copiedTextOf(row: DatabaseRow, property: SchemaProperty): string {
  const shown = lineOf(row, property, Number.POSITIVE_INFINITY);
  const value = getPropertyValue(row, property);
  const isOther = typeof value === 'number' && readTypedNumber(shown, decimalSignOf()) !== value;
  return isOther ? numberFieldText(value, property) : shown;
}

/** Ctrl+C on a value that nobody writes in: the browser would copy only text that is selected. */
export function copyValue(
  event: Pressed,
  row: DatabaseRow,
  property: SchemaProperty,
  notify: Notifications['showNotification'],
): void {
  const target = event.target instanceof Element ? event.target : null;
  const isCopy =
    (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && event.key.toLowerCase() === 'c';
  if (!isCopy || target?.matches(TEXT_FIELD) || document.getSelection()?.isCollapsed === false) return;
  event.preventDefault();
  copyTextToClipboard(copiedTextOf(row, property)).catch((error: unknown) => {
    logger.error('Could not copy a value:', error);
    notify({ message: 'Failed to copy the value', type: 'error' });
  });
}
