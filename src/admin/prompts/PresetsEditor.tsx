/*
 * Lists the draft presets in a table and edits one of them in a drawer. The presets sit under one
 * key of the overrides record, so each action builds a new array and reports the whole record to
 * the parent, which saves it later. The editor's own state is the index of the open preset; the
 * table sets it and the drawer clears it. Presets are addressed by position throughout, because
 * their keys can be edited and may be empty or repeated.
 */
import { useId, useState } from 'react';
import { Button } from '../../kit/Button';
import { Checkbox } from '../../kit/Checkbox';
import { Dialog, DialogClose, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { StatusBadge } from '../../kit/StatusBadge';
import { PRESETS_KEY, type PromptPreset, presetsOf } from '../../shared/promptOverrides';
import shared from '../admin.module.css';
import { JsonField, LineField, TextField } from './fields';
import type { EditorProps } from './OverridesEditor';
import { duplicatePreset, EMPTY_PRESET, seedDefaultPresets, setDefaultPreset } from './promptEdits';
import styles from './prompts.module.css';

interface PresetTableProps {
  /**
   * The handlers take positions in the presets array as passed in, so the rows must be shown in
   * that same order; a sorted or filtered table would act on the wrong preset.
   */
  presets: readonly PromptPreset[];
  onSelect: (index: number) => void;
  onDelete: (index: number) => void;
  onSetDefault: (index: number) => void;
  onAdd: () => void;
  /**
   * Seeding replaces the list instead of adding to it, so the button is offered while there are no
   * presets.
   */
  canSeed: boolean;
  onSeed: () => void;
}

/**
 * Keeps no state and changes nothing itself. The label and the Edit button both open the drawer,
 * and a missing label or key is shown as a dash so that the label button still has something to
 * press.
 */
function PresetTable({ presets, onSelect, onDelete, onSetDefault, onAdd, canSeed, onSeed }: PresetTableProps) {
  return (
    <div className={styles.stack}>
      <div className={shared.row}>
        {canSeed && (
          <Button variant="outline" size="sm" onClick={onSeed}>
            Seed defaults
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={onAdd}>
          + Add Preset
        </Button>
      </div>
      <div className={shared.scroller}>
        <table className={shared.table}>
          <thead>
            <tr>
              <th>Label</th>
              <th>Key</th>
              <th>Default</th>
              <th>Actions</th>
            </tr>
          </thead>
          <tbody>
            {presets.map((preset, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a preset's key is edited, and may be empty or repeated
              <tr key={index}>
                <td>
                  <button type="button" title="Edit preset" onClick={() => onSelect(index)}>
                    {preset.label || '—'}
                  </button>
                </td>
                <td className={styles.code}>{preset.key || '—'}</td>
                <td>
                  {preset.default ? (
                    <StatusBadge variant="success">Default</StatusBadge>
                  ) : (
                    <Button variant="ghost" size="sm" onClick={() => onSetDefault(index)}>
                      Set default
                    </Button>
                  )}
                </td>
                <td className={styles.actions}>
                  <Button variant="ghost" size="sm" onClick={() => onSelect(index)}>
                    Edit
                  </Button>
                  <Button variant="ghost" size="sm" data-once onClick={() => onDelete(index)}>
                    Delete
                  </Button>
                </td>
              </tr>
            ))}
            {presets.length === 0 && (
              <tr>
                <td colSpan={4} className={shared.muted}>
                  No presets defined
                </td>
              </tr>
            )}
          </tbody>
        </table>
      </div>
    </div>
  );
}

interface PresetDrawerProps {
  preset: PromptPreset;
  /**
   * The type parameter ties the value to its field, so passing a string for the default flag, for
   * example, does not compile.
   */
  onFieldChange: <Field extends keyof PromptPreset>(field: Field, value: PromptPreset[Field]) => void;
  /**
   * The checkbox calls this for ticking and unticking alike, and its new value is not passed on:
   * either way this preset becomes the default. The default moves by choosing another preset.
   */
  onSetDefault: () => void;
  onDuplicate: () => void;
  onDelete: () => void;
  onClose: () => void;
}

/**
 * Being mounted is what makes the drawer open, so there is no open flag in here. A request by the
 * dialog to close goes to the parent, which unmounts it. Fields are reported as they are typed, so
 * closing has nothing to confirm or save.
 */
function PresetDrawer({ preset, onFieldChange, onSetDefault, onDuplicate, onDelete, onClose }: PresetDrawerProps) {
  const defaultId = useId();
  // The constraints field is keyed by the other four fields and not by the constraints themselves.
  // With those in the key, each valid keystroke would mount a new field and lose the caret along
  // with the text as typed.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className={styles.drawer}>
        <DialogHeader>
          <DialogTitle>Edit Preset</DialogTitle>
          <DialogDescription>{preset.label || preset.key || 'Untitled'}</DialogDescription>
        </DialogHeader>
        <LineField label="Label" value={preset.label} onChange={(label) => onFieldChange('label', label)} />
        <LineField label="Key" value={preset.key} onChange={(key) => onFieldChange('key', key)} />
        <TextField
          label="Instruction"
          placeholder="Guidance appended for this preset"
          value={preset.instruction}
          onChange={(instruction) => onFieldChange('instruction', instruction)}
        />
        <JsonField
          // A change of another field shows the constraints that count again, in place of invalid text.
          key={JSON.stringify([preset.label, preset.key, preset.instruction, preset.default])}
          label="Constraints (JSON)"
          placeholder='{ "maxWords": 120, "noSignoff": true }'
          value={preset.constraints}
          onChange={(constraints) => onFieldChange('constraints', constraints)}
        />
        <label className={shared.row} htmlFor={defaultId}>
          <Checkbox id={defaultId} checked={preset.default === true} onCheckedChange={onSetDefault} /> Default
        </label>
        <div className={shared.row}>
          <Button variant="outline" size="sm" onClick={onDuplicate}>
            Duplicate
          </Button>
          <Button variant="destructive" size="sm" onClick={onDelete}>
            Delete
          </Button>
        </div>
        <p className={shared.small}>Changes are local until you click Save in the page header.</p>
        <DialogClose className={styles.backdrop} tabIndex={-1} aria-label="Close preset drawer" />
      </DialogContent>
    </Dialog>
  );
}

export function PresetsEditor({ overrides, onChange, activity }: EditorProps) {
  // Read from the record on each render and not copied into state, so an import or a restored
  // draft shows up here at once.
  const presets = presetsOf(overrides);
  // Minus one means that no drawer is open.
  const [openIndex, setOpenIndex] = useState(-1);
  // An index outside the list gives undefined, which hides the drawer. This also covers a list
  // that becomes shorter than the open index, for example through an import.
  const open = presets[openIndex];
  // The spread keeps base and the route overrides, which live in the same record; without it a
  // preset edit would drop them.
  const setPresets = (next: PromptPreset[]) => onChange({ ...overrides, [PRESETS_KEY]: next });
  const setDefault = (index: number) => setPresets(setDefaultPreset(presets, index));
  // The drawer has to close, since the index would otherwise point to the next preset. With [A, B,
  // C] and B open at 1, removing B leaves C at 1, and the drawer would silently switch to C.
  const remove = (index: number) => {
    setOpenIndex(-1);
    setPresets(presets.filter((_, at) => at !== index));
  };
  // A duplicate lands right after its original, so the open index still points to the original and
  // the drawer stays on it. A new preset goes to the end for the same reason: earlier positions do
  // not shift.
  return (
    <>
      <PresetTable
        presets={presets}
        onSelect={setOpenIndex}
        onDelete={remove}
        onSetDefault={setDefault}
        onAdd={() => setPresets([...presets, EMPTY_PRESET])}
        canSeed={presets.length === 0}
        onSeed={() => {
          // Seeding changes the edited set alone, which is why the message says that it has not
          // been saved.
          setPresets(seedDefaultPresets());
          activity.succeed('Seeded default presets (not saved yet)');
        }}
      />
      {open && (
        <PresetDrawer
          preset={open}
          onFieldChange={(field, value) =>
            setPresets(presets.map((one) => (one === open ? { ...one, [field]: value } : one)))
          }
          onSetDefault={() => setDefault(openIndex)}
          onDuplicate={() => setPresets(duplicatePreset(presets, openIndex))}
          onDelete={() => remove(openIndex)}
          onClose={() => setOpenIndex(-1)}
        />
      )}
    </>
  );
}
