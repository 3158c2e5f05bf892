import { useStore } from 'zustand';
import { DeletePropertyDialog } from '../../cells/DeletePropertyDialog';
import { useDatabaseSession } from '../../session/session';

/** The question before a property goes, whichever menu asked for it. */
export function PropertyDeletion() {
  const { panels, actions } = useDatabaseSession();
  const property = useStore(panels, (state) => state.propertyToDelete);
  if (!property) return null;
  const close = () => panels.setState({ propertyToDelete: null });
  return (
    <DeletePropertyDialog
      name={property.property_name}
      onClose={close}
      onConfirm={() => {
        close();
        void actions.deleteProperty(property);
      }}
    />
  );
}
