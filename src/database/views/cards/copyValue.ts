import type { Notifications } from '../../../core/notices/NotificationProvider';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { TEXT_FIELD } from '../../../kit/hand/keyOwner';
import { copyTextToClipboard } from '../../../platform/clipboard';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { hasField } from '../../cells/cellText';
import { valueIn } from '../../cells/restingFocus';
import { numberFieldText } from '../../cells/values/numberFields';
import { decimalSignOf } from '../../engine/values/numberText';
import { readTypedNumber } from '../../engine/values/typedNumbers';
import { getPropertyValue } from '../../engine/values/values';
import type { CellSaves } from '../../session/cells/cellSave';
import { previewTextOf } from './rowText';

type Pressed = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey' | 'target' | 'preventDefault'>;

/**
 * What a value shows. A number that would be read as another one, as "1.234" where a comma begins decimals, is copied as its
 * field shows it.
 */
function copiedTextOf(row: DatabaseRow, property: SchemaProperty): string {
  const shown = previewTextOf(row, property, Number.POSITIVE_INFINITY);
  const value = getPropertyValue(row, property);
  const isOther = typeof value === 'number' && readTypedNumber(shown, decimalSignOf()) !== value;
  return isOther ? numberFieldText(value, property) : shown;
}

/**
 * Ctrl+C and Ctrl+X on a value that nobody writes in: the browser would copy only text that is selected. What can be pasted
 * there again can be cut.
 */
export function copyValue(
  event: Pressed,
  row: DatabaseRow,
  property: SchemaProperty,
  saveCell: CellSaves['saveCell'],
  notify: Notifications['showNotification'],
): void {
  const { property_id: id, property_type: type } = property;
  const key = (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey ? event.key.toLowerCase() : '';
  const isCut = key === 'x' && hasField(type);
  const isWriting = event.target instanceof Element && event.target.matches(TEXT_FIELD);
  if ((key !== 'c' && !isCut) || isWriting || document.getSelection()?.isCollapsed === false) return;
  event.preventDefault();
  const cell = event.target instanceof Element ? event.target.closest('.notion-db-cell') : null;
  copyTextToClipboard(copiedTextOf(row, property)).then(
    () => {
      if (!isCut) return;
      // An empty link is drawn as another control.
      leaveFocusTo(() => cell && valueIn(cell));
      void saveCell(row.id, id, '');
    },
    (error: unknown) => {
      logger.error('Could not copy a value:', error);
      notify({ message: 'Failed to copy the value', type: 'error' });
    },
  );
}
