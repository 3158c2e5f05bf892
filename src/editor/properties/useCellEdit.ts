/*
 * Keeps track of the one value being edited and holds what is typed until it is saved or dropped.
 * Changes only fill the draft; blur and Enter save it, while Escape and a completed edit discard
 * it. All cells share the one draft.
 */
import { useMemo, useRef, useState } from 'react';
import type { PropertyValue, SchemaProperty } from '../../shared/databaseTypes';

interface TypedEvent {
  target: { value: unknown };
}

interface KeyEvent {
  key: string;
  target: EventTarget;
  shiftKey?: boolean;
  preventDefault(): void;
  stopPropagation(): void;
}

/** The edit of one value, from the first key to the saving: a draft until the field is left, or given up by Escape. */
export function useCellEdit(save: (property: SchemaProperty, value: PropertyValue) => unknown) {
  const [editedId, setEditedId] = useState<string | null>(null);
  // Wrapped in an object, so that null here means no draft while a draft may itself hold null.
  const draft = useRef<{ value: PropertyValue } | null>(null);
  const latestSave = useRef(save);
  // The handlers are built by a function that never changes, so they reach the current `save`
  // through this ref.
  latestSave.current = save;

  const handlersFor = useMemo(
    () => (property: SchemaProperty) => {
      const end = () => {
        draft.current = null;
        // Another cell may have been clicked meanwhile; its id must stay.
        setEditedId((id) => (id === property.property_id ? null : id));
      };
      const settle = () => {
        if (draft.current) latestSave.current(property, draft.current.value);
        end();
      };
      return {
        onCellClick: () => setEditedId(property.property_id),
        onCellChange: ({ target }: TypedEvent) => {
          draft.current = { value: target.value };
        },
        onCellBlur: settle,
        onCellEditComplete: end,
        onCellKeyDown: (event: KeyEvent) => {
          if (event.key === 'Enter' && !event.shiftKey) settle();
          else if (event.key === 'Escape') end();
          else return;
          event.preventDefault();
          event.stopPropagation();
          // This blur calls `settle` again, but the draft is already gone, so nothing is saved
          // twice and Escape saves nothing.
          if (event.target instanceof HTMLElement) event.target.blur();
        },
      };
    },
    [],
  );
  return { editedId, handlersFor };
}
