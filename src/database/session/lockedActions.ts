/*
 * Wraps the actions of a database so that those that change its content are refused while its page
 * is locked. A refused call tells the user and gives a value of the kind the action would have
 * given, so callers need no case for it. Actions that are not replaced pass through unchanged.
 */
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
      // The lock is read at each call, so locking or unlocking takes effect without wrapping the
      // actions again.
      if (!host.getState().isLocked) return action(...args);
      notify({ type: 'info', message: 'This page is read-only' });
      return refused;
    };
  const nothing = Promise.resolve(undefined);
  // Callers that ask whether something was saved get a plain no, not an error.
  const notSaved = Promise.resolve(false);
  const typeInCell = guard(actions.typeInCell, undefined);
  // The spread comes first so that the guarded versions below replace the originals. A new action
  // that changes content has to be listed here too, or it runs on a locked page.
  return {
    ...actions,
    editCell: guard(actions.editCell, undefined),
    // A text is a live field, which takes keys without asking to be edited. Once it is left it shows its value again.
    typeInCell(...typed) {
      typeInCell(...typed);
      // The guarded call gives nothing either way, so the lock has to be asked about again.
      if (host.getState().isLocked) actions.moveTo(null);
    },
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
    renameProperty: guard(actions.renameProperty, notSaved),
    openPropertyDialog: guard(actions.openPropertyDialog, undefined),
    duplicateProperty: guard(actions.duplicateProperty, nothing),
    deleteProperty: guard(actions.deleteProperty, nothing),
    updatePropertyConfig: guard(actions.updatePropertyConfig, notSaved),
    reorderSchemaProperties: guard(actions.reorderSchemaProperties, nothing),
    moveProperty: guard(actions.moveProperty, nothing),
    saveDatabaseTitle: guard(actions.saveDatabaseTitle, notSaved),
    saveDatabaseDescription: guard(actions.saveDatabaseDescription, notSaved),
  };
}
