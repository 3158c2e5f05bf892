/*
 * Chooses and feeds the component that shows one table cell. The view works out value and label
 * once, sends titles straight to TitleCell, and gives other types to CellOfType, with a comments
 * button beside them where one is wanted. Edits travel back through the handlers in the props. The
 * memo comparison at the end decides when a cell is drawn again: a prop that it leaves out, such
 * as onUpdateCell, causes no new render by itself.
 */
import { dequal } from 'dequal';
import { memo, type ReactElement, useMemo } from 'react';
import { PageService } from '../../data/pages/PageService';
import { asRecord } from '../../shared/json';
import { SYSTEM_PROPERTY_TYPES } from '../engine/rows/rows';
import { kindOf } from '../engine/values/propertyTypes';
import { extractTextFromRichText } from '../engine/values/text';
import { getRawPropertyValue } from '../engine/values/values';
import type { DatabaseTableCellProps } from '../session/cells/cellProps';
import { ButtonCell } from './ButtonCell';
import { CellComments } from './CellComments';
import { CheckboxCell } from './CheckboxCell';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { cellCommentsOf, cellLabelOf, cellValueOf, hasField } from './cellText';
import { FormulaCell } from './computed/FormulaCell';
import { RelationCell } from './computed/RelationCell';
import { RollupCell } from './computed/RollupCell';
import { DateCell } from './DateCell';
import { LinkCell } from './LinkCell';
import { NumberCell } from './NumberCell';
import { OptionPicker } from './options/OptionPicker';
import { storedOptionValue } from './options/optionValues';
import { PlaceCellEditor } from './places';
import { AuthorCell, ReadOnlyCell } from './ReadOnlyCells';
import { TextCell } from './TextCell';
import { TitleCell } from './TitleCell';
import { MediaCards } from './values/MediaCards';
import { PeoplePicker } from './values/PeoplePicker';
import { propertyConfigOf, propertyNameOf } from './values/valueTexts';

/**
 * Picks by kind, a coarser grouping than the property type: where one kind covers several types,
 * as 'result' and 'contact' do, the case looks at the type again.
 */
function CellOfType(props: CellProps): ReactElement {
  const { row, property, value, label, databaseId, onPropertyConfigUpdate } = props;
  const type = property.property_type;
  const propertyId = property.property_id;
  // Sends the row as this cell was showing it along with the new value. Without an onUpdateCell
  // handler it does nothing.
  const save = (next: unknown) => props.onUpdateCell?.(row.id, propertyId, next, { shownRow: row });

  const kind = kindOf(type);
  // There is no default case: with strict null checks, the ReactElement return type makes the
  // compiler reject a kind that has no case here.
  switch (kind) {
    case 'id':
    case 'time':
      return <ReadOnlyCell {...props} kind={kind} />;
    case 'checkbox':
      return <CheckboxCell {...props} onSave={save} />;
    case 'result':
      return type === 'formula' ? <FormulaCell {...props} /> : <RollupCell {...props} />;
    case 'links':
      return <RelationCell {...props} />;
    case 'button':
      return <ButtonCell {...props} />;
    case 'place':
      // Does not go through save, because a place is stored with two more flags, isQuiet and
      // isHeld.
      return (
        <PlaceCellEditor
          value={value}
          label={propertyNameOf(property, 'Place')}
          config={propertyConfigOf(property)}
          onSave={(place) =>
            props.onUpdateCell?.(row.id, propertyId, place, { shownRow: row, isQuiet: true, isHeld: true })
          }
        />
      );
    case 'number':
      return <NumberCell {...props} />;
    case 'date':
      return <DateCell {...props} />;
    case 'url':
    case 'contact':
      // Whatever is neither 'url' nor 'email' is treated as a phone number, so a further contact
      // type would need its own branch.
      return <LinkCell {...props} kind={type === 'url' ? 'url' : type === 'email' ? 'email' : 'phone_number'} />;
    case 'option':
    case 'options':
      // One picker serves both kinds. For a single option its answer passes through
      // storedOptionValue first; for several it is saved as it comes.
      return (
        <div>
          <OptionPicker
            property={property}
            value={value}
            databaseId={databaseId}
            onPropertyConfigUpdate={onPropertyConfigUpdate}
            onUpdate={(next) => save(kind === 'option' ? storedOptionValue(next) : next)}
          />
        </div>
      );
    case 'files':
      // The key joins row and property, so two file cells of one row stay apart. loadValue asks
      // PageService for the page instead of using the row in the props, and gives null when the
      // page has no value.
      return (
        <div>
          <MediaCards
            cellKey={`${row.id} ${propertyId}`}
            name={propertyNameOf(property, 'Files')}
            value={value}
            onUpdate={save}
            loadValue={async () => getRawPropertyValue(await PageService.getPage(row.id), property) ?? null}
          />
        </div>
      );
    case 'people':
      return (
        <div>
          <PeoplePicker label={label} value={value} onUpdate={save} />
        </div>
      );
    case 'author':
      return <AuthorCell {...props} />;
    case 'text':
      return <TextCell {...props} />;
  }
}

function DatabaseTableCellView(props: DatabaseTableCellProps) {
  const { row, property, isEditing = false, isOnRowPage, commentCount = 0, onOpenCellComments } = props;
  // Keeps the same value object while only other props change, such as isEditing or the comment
  // count. On a row's page the label is built from the property alone, as in 'Due property' for
  // one named Due; elsewhere cellLabelOf also takes the row into account.
  const { value, label } = useMemo(
    () => ({
      value: cellValueOf(row, property),
      label: isOnRowPage ? `${propertyNameOf(property, property.property_id)} property` : cellLabelOf(row, property),
    }),
    [row, property, isOnRowPage],
  );
  const propertyId = property.property_id;

  // Titles leave here, so they get no comments button and never reach CellOfType. The return has
  // to stay below useMemo, as hooks must run in the same order on each render.
  if (property.property_type === 'title') {
    // This state sits among the row's properties, so the deep comparison in the memo notices when
    // it changes.
    const { isNew, pendingCellUpdates, failedCellUpdates } = asRecord(row.properties._uiState);
    const name = extractTextFromRichText(value);
    // An empty name that waits to be sent must not take the focus in each view that is opened meanwhile.
    const isLeftEmpty = !name && [pendingCellUpdates, failedCellUpdates].some((cells) => propertyId in asRecord(cells));
    // The input ref is handed over only while this cell is being edited, so a title at rest does
    // not take it. Typed text is wrapped as { target: { value } } because onCellChange reads it in
    // the shape of an input event.
    return (
      <TitleCell
        row={row}
        value={name}
        isNew={isNew === true && !isLeftEmpty}
        isEditing={isEditing}
        editInputRef={isEditing ? props.editInputRef : undefined}
        onUpdateName={(next) => void props.onUpdateCell?.(row.id, propertyId, next)}
        onTypeName={(typed) => props.onCellChange?.({ target: { value: typed } })}
        onCancel={(event) => props.onCellKeyDown?.(event, row.id, propertyId)}
        onStartEdit={() => props.onCellClick?.(row.id, propertyId)}
        onFinishEdit={() => props.onCellEditComplete?.(row.id, propertyId)}
        onRowClick={(event, opened) => props.onRowClick?.(event, opened)}
      />
    );
  }

  // The props set after the spread win over those in it, so CellOfType gets the value and label
  // worked out above, and isEditing as false when the table left it out.
  return (
    <div className={styles.cell}>
      <CellOfType {...props} value={value} label={label} isEditing={isEditing} />
      {/* While a field is open, it hides what stands beside the value. */}
      {onOpenCellComments && !(isEditing && hasField(property.property_type)) && (
        <CellComments
          request={cellCommentsOf(row, property, props.databaseId ?? null, commentCount)}
          onOpen={onOpenCellComments}
        />
      )}
    </div>
  );
}

/** Values that stand in fields of the row beside its properties. */
const rowFieldsOf = ({ row, property }: DatabaseTableCellProps) =>
  SYSTEM_PROPERTY_TYPES.has(property.property_type) ? cellValueOf(row, property) : null;

/**
 * The content of one cell by the type of its property. Functions are not compared: the table keeps the same ones for as
 * long as it is mounted.
 */
export const DatabaseTableCell = memo(
  DatabaseTableCellView,
  (before, after) =>
    before.row.id === after.row.id &&
    before.isEditing === after.isEditing &&
    before.databaseId === after.databaseId &&
    before.commentCount === after.commentCount &&
    before.onRowClick === after.onRowClick &&
    before.onPropertyConfigUpdate === after.onPropertyConfigUpdate &&
    before.onOpenCellComments === after.onOpenCellComments &&
    before.onCellEditComplete === after.onCellEditComplete &&
    dequal(before.row.properties, after.row.properties) &&
    before.row.computed === after.row.computed &&
    dequal(before.property, after.property) &&
    rowFieldsOf(before) === rowFieldsOf(after),
);
