import { useStore } from 'zustand';
import { usePreload } from '../../../core/app/AppPart';
import { useDatabaseSession } from '../../session/session';
import { LazyPropertyEditor, PropertyEditor } from './LazyPropertyEditor';

const PRELOADED = [PropertyEditor];

/** Mounts the property dialog while the session asks for it. */
export function PropertyDialog() {
  const { databaseId, panels, schema, actions } = useDatabaseSession();
  const dialog = useStore(panels, (state) => state.propertyDialog);
  const properties = useStore(schema, (state) => state.properties);
  usePreload(PRELOADED);
  if (!dialog) return null;
  return (
    <LazyPropertyEditor
      databaseId={databaseId}
      properties={properties}
      property={dialog.property}
      onSave={(saved) => actions.afterPropertySave(saved, !dialog.property?.property_id)}
      onClose={() => panels.setState({ propertyDialog: null })}
    />
  );
}
