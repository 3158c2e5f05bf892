import { dequal } from 'dequal';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useBeforeUnloadGuard } from '../../data/autosave/useAutosaveQueue';
import { NotionPropertyRenderer } from '../../database/cells';
import { tabStopsOf } from '../../kit/keys';
import type { PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/records';

interface PanelValueProps {
  property: SchemaProperty;
  value: PropertyValue;
  /** Whose options these are; options can be managed only where they have an owner. */
  ownerId: string;
  onSave: (value: PropertyValue) => unknown;
  onConfigure: (config: JsonRecord) => unknown;
}

/** One value in the properties panel. What was typed is saved on leaving the field, and when the panel closes. */
export function PanelValue({ property, value, ownerId, onSave, onConfigure }: PanelValueProps) {
  const [draft, setDraft] = useState<{ value: PropertyValue; isUnsaved: boolean } | null>(null);
  const unsaved = useRef<{ value: PropertyValue } | null>(null);
  /** What was stored before the draft was saved with the field still open, and what was saved last. */
  const before = useRef<{ value: PropertyValue; saved: PropertyValue } | null>(null);
  useBeforeUnloadGuard(draft?.isUnsaved ?? false, () => {
    if (!unsaved.current) return;
    const isOwn = before.current && dequal(before.current.saved, value);
    before.current = { value: isOwn ? before.current?.value : value, saved: unsaved.current.value };
    onSave(unsaved.current.value);
  });
  // A date's editor saves each change itself, and its parts take the focus from one another.
  const isTyped = property.property_type !== 'date';

  const close = () => {
    unsaved.current = null;
    before.current = null;
    setDraft(null);
  };
  const cancel = () => {
    // Another window may have replaced it since.
    if (before.current && dequal(before.current.saved, value)) onSave(before.current.value);
    close();
  };
  const save = () => {
    if (unsaved.current && unsaved.current.value !== (value ?? '')) onSave(unsaved.current.value);
    close();
  };
  const saveOnClose = useEffectEvent(save);
  useEffect(() => () => saveOnClose(), []);

  // The value and its editor replace one another, and each would take the focus with it.
  const box = useRef<HTMLDivElement>(null);
  const wasKeyPressed = useRef(false);
  const isEditing = draft !== null;
  useEffect(() => {
    if ((isEditing || wasKeyPressed.current) && box.current && document.activeElement === document.body) {
      const day = box.current.querySelector<HTMLElement>('[data-day][tabindex="0"]');
      (day ?? tabStopsOf(box.current)[0])?.focus();
    }
    wasKeyPressed.current = false;
  }, [isEditing]);

  const onKeyDownCapture = (event: KeyboardEvent) => {
    const { key, target, currentTarget } = event;
    wasKeyPressed.current = key === 'Enter' || key === 'Escape';
    // A date's editor has no Escape of its own here; the lists that it opens have.
    if (key !== 'Escape' || isTyped || !isEditing || !(target instanceof Element)) return;
    if (!currentTarget.contains(target) || target.matches('[aria-expanded="true"]')) return;
    event.stopPropagation();
    cancel();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only hears the focus leave the field inside
    <div
      ref={box}
      onKeyDownCapture={onKeyDownCapture}
      onBlur={({ currentTarget, relatedTarget }) => unsaved.current && !currentTarget.contains(relatedTarget) && save()}
    >
      <NotionPropertyRenderer
        size="small"
        className="page-property-value-display"
        property={property}
        value={value}
        databaseId={ownerId}
        isEditing={isEditing}
        editValue={draft?.value}
        onEdit={(initial) => setDraft({ value: initial, isUnsaved: false })}
        setEditValue={(next) => {
          if (isTyped) unsaved.current = { value: next };
          setDraft({ value: next, isUnsaved: isTyped });
        }}
        onSave={save}
        onCancel={cancel}
        onUpdate={onSave}
        onPropertyConfigUpdate={(_id, config) => onConfigure(config)}
      />
    </div>
  );
}
