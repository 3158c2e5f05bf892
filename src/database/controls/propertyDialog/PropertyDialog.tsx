import { useStore } from 'zustand';
import { usePreload } from '../../../core/app/AppPart';
import { RelationLinkDialog } from '../../cells/computed/RelationCell';
import { useDatabaseSession } from '../../session/session';
import { DatabaseEllipsisMenu } from '../menu/DatabaseMenuButton';
import { LazyPropertyEditor, PropertyEditor } from './LazyPropertyEditor';

/** What a press in a database opens, and takes the next keys. */
const PRELOADED = [PropertyEditor, DatabaseEllipsisMenu, RelationLinkDialog];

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
