/*
 * Edits a draft of one property and saves it, asking first where the change would lose something.
 * A submit validates the draft, looks for removed options, then for a lost side of a relation, and
 * at last for values that the new type cannot show. Each finding stops the save and opens its own
 * question. Agreeing starts the save again with all three questions skipped, while closing a
 * question leaves the draft as it is. Only a stored result reaches onSave, and the dialog closes
 * after it.
 */
import { type FormEvent, useRef, useState } from 'react';
import type { Recall } from '../../../data/autosave/recall';
import { useSending } from '../../../data/autosave/useSending';
import { DatabaseService } from '../../../data/databases/DatabaseService';
import type { SavedProperty } from '../../../data/databases/databaseSchemas';
import { useTrashPlace } from '../../../data/pages/trashState';
import { Button, Dialog, DialogContent, DialogFooter, DialogTitle } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { logger } from '../../../shared/logger';
import { DeleteOptionDialog } from '../../cells/options/DeleteOptionDialog';
import { getUniquePropertyName } from '../../engine/layouts/visibility';
import { PROPERTY_TYPE_CONFIGS } from '../../engine/values/propertyTypes';
import { compileRawAccessor } from '../../engine/values/values';
import { readColumn } from '../../session/cells/readColumn';
import { restoreReminders } from '../../session/restoreReminders';
import type { EditedProperty } from '../../session/stores/panelStore';
import { Alert, Hint, SelectField, TextField } from '../forms/fields';
import { findLostSide, type LostSide, LostSideDialog } from './LostSideDialog';
import { findLostValues, type LostValues, LostValuesDialog } from './LostValuesDialog';
import {
  asOtherType,
  becomesChoice,
  type DraftErrors,
  type EditedDraft,
  findDatesSeen,
  findExpressionFault,
  findRemovedOptions,
  findWriting,
  getConfigForNewType,
  normalizePropertyConfig,
  normalizePropertyForSave,
  toDraft,
  validateDraft,
  withOptionsOfRows,
} from './propertyDefinitions';
import styles from './propertyDialog.module.css';
import { SETTINGS_SECTIONS } from './settings';
import { getTypeOptions, TYPE_DESCRIPTIONS } from './typeCatalog';

export interface PropertyEditorProps {
  databaseId: string;
  properties: readonly SchemaProperty[];
  property: EditedProperty;
  /** The name that a new property starts with. */
  initialName?: string;
  onSave: (saved: SavedProperty) => unknown;
  onClose: () => void;
}

/** Adds to the settings of a column that becomes another type what its rows say of them. Gives what it will not show. */
async function retype(databaseId: string, stored: SchemaProperty, saved: EditedDraft): Promise<LostValues | null> {
  // The draft's settings are completed in place, so updateProperty must send the same object
  // afterwards. Each step spreads what is there already and adds to it, and the later steps read
  // what the earlier ones added.
  const { property_id: id, property_config: config } = stored;
  // Without these settings, the values are read as they are stored.
  const plain: SchemaProperty = {
    ...stored,
    property_type: 'text',
    property_config: { taken_keys: config.taken_keys },
  };
  const values = await readColumn(DatabaseService.queryRows, databaseId, plain);
  // The rows are rebuilt with this one property, under the id by which the steps below look it up.
  const rows = [...values].map(([rowId, value]): DatabaseRow => ({ id: rowId, properties: { [id]: value } }));
  saved.config = { ...saved.config, ...findDatesSeen(stored) };
  // A column that becomes a choice needs options for the texts in its rows. If it had another type
  // before, rows may still hold ids of options, and the last argument keeps such ids from becoming
  // options themselves.
  if (becomesChoice(saved.type, stored.property_type)) {
    const property = asOtherType(stored, saved.type, saved.config);
    const options = withOptionsOfRows(property, rows.map(compileRawAccessor(property)), config.had_other_type === true);
    saved.config = { ...saved.config, options };
  }
  // Notes how the texts are written, for example whether the day comes first in 13/04/2026, so
  // that all rows are read in the same way.
  saved.config = { ...saved.config, ...findWriting(stored, saved, rows) };
  // Has to come last: which values count as lost depends on the settings completed above.
  return findLostValues(databaseId, stored, asOtherType(stored, saved.type, saved.config), rows);
}

/** Stores nothing where somebody has to be asked first. */
async function updateProperty(
  databaseId: string,
  id: string,
  draft: EditedDraft,
  opened: EditedDraft,
  recall: Recall,
  ask?: (lost: LostValues) => void,
): Promise<SavedProperty | undefined> {
  // The schema is fetched anew, since the stored type and the names in use may have changed while
  // the dialog was open.
  const schema = await DatabaseService.getDatabaseSchema(databaseId);
  const stored = schema.find(({ property_id }) => property_id === id);
  const saved = normalizePropertyForSave(draft);
  // Otherwise the other property of this name would be renamed.
  if (saved.name !== opened.name)
    saved.name = getUniquePropertyName(
      saved.name,
      schema.filter(({ property_id }) => property_id !== id),
    );
  // Runs even if nobody is to be asked, because retype also completes the settings that are stored
  // below. It is skipped for an unchanged type or a property that the schema does not hold.
  const lost = stored && saved.type !== stored.property_type && (await retype(databaseId, stored, saved));
  // Without a callback the user has agreed already, and the loss is accepted.
  if (lost && ask) {
    ask(lost);
    return undefined;
  }
  const result = await DatabaseService.updateDatabaseProperty(databaseId, id, saved, opened, recall);
  if (stored) {
    // A long column takes a while, and nobody has to wait for it.
    void restoreReminders(databaseId, { ...stored, property_type: saved.type, property_config: result.config }, stored);
  }
  return result;
}

/** Creates or edits one property. It is open for as long as it is rendered. */
export default function PropertyEditor({
  databaseId,
  properties,
  property,
  initialName = '',
  onSave,
  onClose,
}: PropertyEditorProps) {
  // A property without a name is only a start for a new one: it gives the type, and saving creates
  // it.
  const existing = property && 'property_name' in property ? property : undefined;
  // Kept without a setter, so it stays what the dialog began with. Removed options, lost sides and
  // a changed name are all found by comparing the draft with it.
  const [opened] = useState<EditedDraft>(() => {
    const type = property?.property_type ?? 'text';
    return existing ? toDraft(existing) : { name: initialName, type, config: normalizePropertyConfig(type) };
  });
  const [draft, setDraft] = useState(opened);
  // A formula that is already broken shows its fault at once, not only after the first save.
  const [errors, setErrors] = useState<DraftErrors & { general?: string }>(() => ({
    config: findExpressionFault(opened, properties) || undefined,
  }));
  const { isSending: isSaving, mayCancel, cancel, leave, send } = useSending(onClose);
  /** What goes with the side of a relation that its related database has shown, once somebody has to be asked. */
  const [lostSide, setLostSide] = useState<LostSide | null>(null);
  /** The names of the options that go out of the rows, once somebody has to be asked. */
  const [lostOptions, setLostOptions] = useState<string[]>([]);
  /** What the column does not show with its new type, once somebody has to be asked. */
  const [lostValues, setLostValues] = useState<LostValues | null>(null);
  const nameField = useRef<HTMLInputElement>(null);
  // It may have gone there since the dialog was opened.
  const place = useTrashPlace(databaseId);
  // For a new property there is no id to leave out, so all properties stay in the list.
  const others = properties.filter(({ property_id }) => property_id !== existing?.property_id);
  const Settings = SETTINGS_SECTIONS[draft.type];

  // The second argument replaces all errors. A field passes the others on and clears its own; a
  // new type passes an empty object, since the old faults were about other settings.
  const change = (changes: Partial<EditedDraft>, mended: DraftErrors) => {
    // What is changed after it was sent would be lost.
    if (isSaving) return;
    setDraft({ ...draft, ...changes });
    setErrors(mended);
  };

  const submit = (event: FormEvent) => {
    event.preventDefault();
    void save(false);
  };

  // Gives up early on a running save, on faults and on each open question. The flag says that the
  // user has agreed, and it skips every question but not the validation.
  const save = async (isAgreed: boolean) => {
    if (isSaving) return;
    const found = validateDraft(draft, others, existing);
    // Also clears the general error of an earlier attempt.
    setErrors(found);
    if (found.name) nameField.current?.focus();
    if (found.name || found.config) return;
    const removed = existing && !isAgreed ? findRemovedOptions(opened, draft) : [];
    if (removed.length > 0) return setLostOptions(removed);
    try {
      // The callback gives undefined when it asks instead of storing.
      const saved = await send(async (recall) => {
        if (!existing)
          return DatabaseService.createDatabaseProperty(databaseId, normalizePropertyForSave(draft), recall);
        const { property_id: id, property_type: type } = existing;
        // Only a relation that stays one is checked here. If it becomes another type,
        // updateProperty counts its links as lost values.
        const isRelation = type === 'relation' && draft.type === 'relation';
        const lost = isRelation && !isAgreed && (await findLostSide(databaseId, id, opened, draft));
        if (lost) return void setLostSide(lost);
        return updateProperty(databaseId, id, draft, opened, recall, isAgreed ? undefined : setLostValues);
      });
      // Without a result the dialog stays open with its draft, for example beneath a question.
      if (!saved) return;
      onSave(saved);
      onClose();
    } catch (error) {
      logger.error('Error saving property:', error);
      // The draft is kept, so the user can try again.
      setErrors({ general: errorText(error, 'Failed to save property.') });
    }
  };

  return (
    // A stray Escape or click must not discard a long formula or list of options.
    <Dialog open disablePointerDismissal onOpenChange={(_, { reason }) => reason !== 'escape-key' && leave()}>
      <DialogContent isolated className="property-editor" initialFocus={nameField}>
        <DialogTitle>{existing ? 'Edit Property' : 'Add Property'}</DialogTitle>
        <form className={styles.form} noValidate onSubmit={submit}>
          {errors.general && <Alert>{errors.general}</Alert>}
          {place && <Alert>This database was deleted. Its properties cannot be changed.</Alert>}
          <TextField
            ref={nameField}
            label="Property Name"
            placeholder="Enter property name"
            autoComplete="off"
            aria-invalid={Boolean(errors.name)}
            value={draft.name}
            readOnly={isSaving}
            onChange={(name) => change({ name }, { ...errors, name: undefined })}
          />
          {errors.name && <Alert>{errors.name}</Alert>}
          <div className={styles.described}>
            <SelectField
              label="Property Type"
              options={getTypeOptions(property?.property_type)}
              value={draft.type}
              disabled={PROPERTY_TYPE_CONFIGS[property?.property_type ?? 'text']?.isComputed}
              onValueChange={(type) => change({ type, config: getConfigForNewType(type, existing) }, {})}
            />
            {TYPE_DESCRIPTIONS[draft.type] && <Hint>{TYPE_DESCRIPTIONS[draft.type]}</Hint>}
          </div>
          {Settings && (
            <Settings
              key={draft.type}
              databaseId={databaseId}
              type={draft.type}
              config={draft.config}
              stored={existing}
              others={others}
              onChange={(config) => change({ config: { ...config } }, { ...errors, config: undefined })}
            />
          )}
          {errors.config && <Alert>{errors.config}</Alert>}
          <DialogFooter>
            <Button variant="outline" disabled={!mayCancel} onClick={cancel}>
              Cancel
            </Button>
            <Button type="submit" disabled={isSaving || place !== null}>
              {isSaving ? 'Saving...' : existing ? 'Update' : 'Create'}
            </Button>
          </DialogFooter>
        </form>
        {lostSide && (
          <LostSideDialog
            name={opened.name}
            lost={lostSide}
            onClose={() => setLostSide(null)}
            onConfirm={() => {
              // Saves the same draft from the start; this time the lost side is not looked for.
              setLostSide(null);
              void save(true);
            }}
          />
        )}
        {lostValues && (
          <LostValuesDialog
            lost={lostValues}
            onClose={() => setLostValues(null)}
            onConfirm={() => {
              // The column is read again and its settings are completed anew, but the result no
              // longer stops the save.
              setLostValues(null);
              void save(true);
            }}
          />
        )}
        {lostOptions.length > 0 && (
          <DeleteOptionDialog
            names={lostOptions}
            onClose={() => setLostOptions([])}
            onConfirm={() => {
              // The removed options are not looked for again, and the save goes on to the request.
              setLostOptions([]);
              void save(true);
            }}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}
