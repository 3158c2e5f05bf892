import { useEditor, useRowView } from './EditorContext';

/** The database that is the page. It has nothing around it: no blocks to add, move or delete. */
export function DatabaseArea({ databaseId }: { databaseId: string }) {
  const { editor, slots, userId, handleRowClick } = useEditor();
  const { block, isActive } = useRowView(databaseId);
  if (!block) return null;
  return (
    <div className="page-content page-database">
      {slots().renderDatabase?.({
        data: block,
        onChange: (changes) => editor.handleBlockChange(databaseId, changes),
        isActive,
        userId: userId(),
        onRowClick: handleRowClick,
      })}
    </div>
  );
}
