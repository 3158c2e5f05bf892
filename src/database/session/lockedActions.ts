import type { Notifications } from '../../core/notices/NotificationProvider';
import type { DatabaseActions } from './actions';
import type { HostStore } from './stores/hostStore';

/** On a locked page, or one in the trash, rows and properties stay as they are. Reading, searching and views still work. */
export function withLock(
  actions: DatabaseActions,
  { host, notify }: { host: HostStore; notify: Notifications['showNotification'] },
): DatabaseActions {
  const guard =
    <Args extends unknown[], Result>(action: (...args: Args) => Result, refused: NoInfer<Result>) =>
    (...args: Args): Result => {
      if (!host.getState().isLocked) return action(...args);
      notify({ type: 'info', message: 'This page is read-only' });
      return refused;
    };
  const nothing = Promise.resolve(undefined);
  const notSaved = Promise.resolve(false);
  return {
    ...actions,
    editCell: guard(actions.editCell, undefined),
    saveCell: guard(actions.saveCell, notSaved),
    addDatabaseRow: guard(actions.addDatabaseRow, nothing),
    applyRowTemplate: guard(actions.applyRowTemplate, nothing),
    duplicateRow: guard(actions.duplicateRow, nothing),
    deleteRow: guard(actions.deleteRow, nothing),
    reorderRows: guard(actions.reorderRows, nothing),
    moveRow: guard(actions.moveRow, nothing),
    duplicateSelectedRows: guard(actions.duplicateSelectedRows, nothing),
    deleteSelectedRows: guard(actions.deleteSelectedRows, nothing),
    mergeCsvIntoDatabase: guard(actions.mergeCsvIntoDatabase, nothing),
    updateScheduledRowDates: guard(actions.updateScheduledRowDates, nothing),
    shiftDependentRows: guard(actions.shiftDependentRows, nothing),
    addPropertyFromMenu: guard(actions.addPropertyFromMenu, nothing),
    openPropertyDialog: guard(actions.openPropertyDialog, undefined),
    duplicateProperty: guard(actions.duplicateProperty, nothing),
    deleteProperty: guard(actions.deleteProperty, nothing),
    updatePropertyConfig: guard(actions.updatePropertyConfig, nothing),
    saveDatabaseTitle: guard(actions.saveDatabaseTitle, notSaved),
    saveDatabaseDescription: guard(actions.saveDatabaseDescription, notSaved),
  };
}
