/*
 * Asks for confirmation while the panels store holds a property to delete, and starts the deletion
 * once confirmed. Setting propertyToDelete opens the dialog and null closes it.
 */
import { useStore } from 'zustand';
import { DeletePropertyDialog } from '../../cells/DeletePropertyDialog';
import { useDatabaseSession } from '../../session/session';

/** The question before a property goes, whichever menu asked for it. */
export function PropertyDeletion() {
  const { databaseId, panels, schema, actions } = useDatabaseSession();
  const property = useStore(panels, (state) => state.propertyToDelete);
  const properties = useStore(schema, (state) => state.properties);
  if (!property) return null;
  const close = () => panels.setState({ propertyToDelete: null });
  return (
    <DeletePropertyDialog
      databaseId={databaseId}
      property={property}
      properties={properties}
      onClose={close}
      onConfirm={() => {
        // The dialog closes without waiting for the deletion. Clearing the store does not lose the
        // property, which this render still holds.
        close();
        void actions.deleteProperty(property);
      }}
    />
  );
}
