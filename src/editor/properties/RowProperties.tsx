/*
 * Shows a row's properties in a panel that folds, together with the form for a new one, the
 * property dialog and a comment thread. The parent supplies the schema, `useRowCells` adds the
 * row, the marks and the editing state, and each resulting item becomes a `PropertyLine`. Schema
 * changes go through rowSchemaActions, which announces them to the other views. Comment counts are
 * loaded for the whole row and then corrected by the thread that is open.
 */
import { ChevronRight, Plus } from 'lucide-react';
import { type ComponentProps, use, useEffect, useRef, useState } from 'react';
import { CommentThread } from '../../comments/CommentThread';
import type { Recall } from '../../data/autosave/recall';
import { CommentService } from '../../data/comments/CommentService';
import { followComments } from '../../data/comments/followComments';
import { dispatchRowPropertiesUpdated } from '../../data/live/rowSyncEvents';
import { toggleProperties, useShowsProperties } from '../../data/pages/shownProperties';
import { leadThroughValues } from '../../database/cells/restingFocus';
import { LazyPropertyEditor } from '../../database/controls';
import { buildCellCommentBlockId, countUnresolvedBlockComments } from '../../database/engine/rows/cellState';
import { buildPropertyPanelItems } from '../../database/engine/values/panel';
import { needsSettings } from '../../database/engine/values/propertyTypes';
import { cx } from '../../kit/cx';
import { leaveFocusTo } from '../../kit/hand/focusHandover';
import { StateLine } from '../../kit/States';
import type { SchemaProperty } from '../../shared/databaseTypes';
import { logger } from '../../shared/logger';
import type { PageChrome } from '../page/notionPageProps';
import { RoutePageHostContext } from '../workspace/routePageHost';
import { NewPropertyForm } from './NewPropertyForm';
import { PropertyLine } from './PropertyLine';
import styles from './RowProperties.module.css';
import { announceProperties, createRowProperty, deleteRowProperty } from './rowSchemaActions';
import { useRowCells } from './useRowCells';

interface RowPropertiesProps {
  chrome: PageChrome;
  databaseId: string;
  /** Null until it is known. */
  schema: readonly SchemaProperty[] | null;
}

/**
 * The thread shown below the list. There is one at a time: opening another replaces it.
 */
interface OpenComments {
  blockId: string;
  pageId: string;
  label: string;
}

/**
 * Fetches the threads of the row's page in one request and reduces each to its number of
 * unresolved comments. A failure gives null instead of an empty record, so it can be told from a
 * row without comments.
 */
async function loadCommentCounts(rowId: string): Promise<Record<string, number> | null> {
  try {
    const threads = Object.entries(await CommentService.getPageComments(rowId));
    return Object.fromEntries(threads.map(([id, comments]) => [id, countUnresolvedBlockComments(comments)]));
  } catch (error) {
    logger.warn('[NotionPage] Failed to load database row property comment counts:', error);
    return null;
  }
}

/** How many open comments each value of a row has, by the id of its thread. */
function useCommentCounts(rowId: string) {
  const [counts, setCounts] = useState<Readonly<Record<string, number>>>({});
  // What `followComments` returns becomes the effect's cleanup, so another row ends the old
  // following before its own begins.
  useEffect(() => followComments(rowId, () => loadCommentCounts(rowId), setCounts), [rowId]);
  // Builds on the latest state, so a count reported by the open thread replaces its own entry and
  // leaves the others alone.
  return { counts, setCount: (id: string, count: number) => setCounts((before) => ({ ...before, [id]: count })) };
}

/** What a database keeps of a row, above the text of the row's page. */
export function RowProperties({ chrome, databaseId, schema }: RowPropertiesProps) {
  const { page, isLocked } = chrome;
  const isOpen = useShowsProperties(page);
  // A row's page and a peek over it can be on screen together.
  const contentId = `database-row-properties-content${use(RoutePageHostContext) ? '' : '-peek'}`;
  // `marks` and `editedId` go by the item's id. As there is a single edited id, opening one value
  // for editing closes the one before.
  const { row, marks, editedId, actions } = useRowCells(chrome, schema);
  const { counts, setCount } = useCommentCounts(page.id);
  // This state and the two below live outside the folding part, so folding the panel and opening
  // it again brings back the open thread, form or dialog.
  const [comments, setComments] = useState<OpenComments | null>(null);
  const [isAdding, setAdding] = useState(false);
  // Null while closed. For a new property it holds just the type and the name typed in the form;
  // for an existing one, the whole property.
  const [dialog, setDialog] = useState<Pick<
    ComponentProps<typeof LazyPropertyEditor>,
    'property' | 'initialName'
  > | null>(null);

  // Empty while the schema is unknown; the header then shows no number and the list's place is
  // taken by the loading line.
  const items = schema ? buildPropertyPanelItems(row, schema) : [];
  const properties = items.map(({ property }) => property);

  // The form and a deleted line take the focus with them.
  const addButtonRef = useRef<HTMLButtonElement>(null);
  // The focus is handed on before the state change that removes the form. The button is passed as
  // a function, so the ref can be read at the moment of the handover.
  const closeForm = () => {
    leaveFocusTo(() => addButtonRef.current);
    setAdding(false);
  };

  // A type that needs settings creates nothing yet: the dialog opens with the typed name, and the
  // form stays behind it. Other types are created at once, and the form closes only after that has
  // worked. A rejection goes on to the form, which is then still open.
  const add = async (name: string, type: string, recall: Recall) => {
    if (needsSettings(type)) {
      setDialog({ initialName: name.trim(), property: { property_type: type } });
      return;
    }
    await createRowProperty(databaseId, name, type, recall);
    closeForm();
  };

  const remove = async ({ property_id: propertyId }: SchemaProperty) => {
    // Done before the request, while the line still exists. Without `preventScroll` the page could
    // jump up to the button.
    addButtonRef.current?.focus({ preventScroll: true });
    // If this rejects, the two steps below do not run, so the row keeps its value; `PropertyLine`
    // shows the error.
    await deleteRowProperty(databaseId, propertyId);
    // The value is cleared by naming its key: deleting `p1` sends `{ p1: null }`. The page's own
    // data changes here, and the event below tells whatever else shows the row.
    chrome.changeProperties({ [propertyId]: null });
    dispatchRowPropertiesUpdated(databaseId, page.id, { [propertyId]: null });
  };

  // Zero covers both a value without comments and counts that have not arrived. `setCount` files
  // its number under the opened thread's `blockId`, so that id and the one built here have to
  // agree for the button to follow.
  const countOf = ({ property_id: propertyId }: SchemaProperty) =>
    counts[buildCellCommentBlockId({ databaseId, rowId: page.id, propertyId })] ?? 0;

  // False on a locked row, which renders nothing. The button stays beside the open form, so
  // `closeForm` has somewhere to put the focus.
  const addButton = !isLocked && (
    <button
      ref={addButtonRef}
      type="button"
      className={styles.add}
      aria-description="Add database row property"
      onClick={() => setAdding(true)}
    >
      <Plus aria-hidden /> Add property
    </button>
  );

  // When the dialog saves, the schema is announced first and the form closes once that is through.
  // Merely closing the dialog leaves the form as it was.
  return (
    <section
      className={cx('database-row-properties-panel', isOpen ? 'is-expanded' : 'is-collapsed', styles.panel)}
      aria-label="Database row properties"
      onKeyDown={leadThroughValues}
    >
      <button
        type="button"
        className={cx('database-row-properties-toggle', styles.toggle)}
        aria-expanded={isOpen}
        aria-controls={contentId}
        onClick={() => toggleProperties(page)}
      >
        <ChevronRight aria-hidden />
        Properties
        {properties.length > 0 && <span className={styles.count}>{properties.length}</span>}
      </button>
      {isOpen && (
        <div id={contentId}>
          {addButton}
          {isAdding && <NewPropertyForm onCreate={add} onCancel={closeForm} />}
          {schema === null ? (
            <StateLine state="loading">Loading properties...</StateLine>
          ) : (
            <dl className={cx('database-row-properties-list notion-db-table-wrap-cells', styles.list)}>
              {items.map(({ id, label, property, row: shownRow }) => (
                <PropertyLine
                  key={id}
                  name={label}
                  property={property}
                  properties={schema}
                  row={shownRow}
                  databaseId={databaseId}
                  isLocked={isLocked}
                  isEditing={editedId === id}
                  mark={marks?.[id]}
                  actions={actions}
                  onDelete={() => remove(property)}
                  commentCount={countOf(property)}
                  onOpenComments={setComments}
                  onEditProperty={(edited) => setDialog({ property: edited })}
                />
              ))}
            </dl>
          )}
          {dialog && (
            <LazyPropertyEditor
              databaseId={databaseId}
              properties={schema ?? []}
              {...dialog}
              onSave={() => announceProperties(databaseId, schema ?? []).then(() => setAdding(false))}
              onClose={() => setDialog(null)}
            />
          )}
          {comments && (
            <aside
              className={cx('database-row-property-comments-panel', styles.comments)}
              aria-label={`${comments.label} comments`}
            >
              <CommentThread
                isOpen
                blockId={comments.blockId}
                pageId={comments.pageId}
                contextLabel={comments.label}
                onClose={() => setComments(null)}
                onCommentCountChange={(count) => setCount(comments.blockId, count)}
              />
            </aside>
          )}
        </div>
      )}
    </section>
  );
}
