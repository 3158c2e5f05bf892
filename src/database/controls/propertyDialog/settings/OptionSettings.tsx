/*
 * Edits the options of a choice property: names, colors, order, adding and removing. The list is
 * derived from the settings at each render, and changes return a whole new list through onChange.
 * Name and color edits and removals go by index through listChanges, while moves look an option up
 * by its id. The one piece of local state remembers which option was added last, so that its name
 * can be typed over at once.
 */
import { ArrowDown, ArrowUp, Palette, X } from 'lucide-react';
import { useState } from 'react';
import { getPropertyColors } from '../../../../data/databases/propertyConfigs';
import { Button, NativeSelect } from '../../../../kit';
import { handOverFocus } from '../../../../kit/hand/focusHandover';
import { ToolButton } from '../../../../kit/ToolButton';
import type { SelectOption } from '../../../../shared/databaseTypes';
import { randomSuffix } from '../../../../shared/ids';
import { listChanges } from '../../../engine/values/listChanges';
import { moveItem, normalizeSelectOptions } from '../../../engine/values/options';
import { getOptionColor } from '../../../engine/values/presentation';
import { Hint } from '../../forms/fields';
import { normalizeOptionIds } from '../propertyDefinitions';
import styles from '../propertyDialog.module.css';
import type { SectionProps } from './sectionProps';

const COLORS = getPropertyColors().map(({ value, name }) => ({ value, label: name }));

export function OptionSettings({ type, config, onChange }: SectionProps) {
  const [addedId, setAddedId] = useState<string | null>(null);
  const noun = type === 'status' ? 'Status' : 'Option';
  // Uses the lenient form, since a name may be empty or end in a space while it is being typed. An
  // option without an id gets one from its position, such as option_1 for the first.
  const options = normalizeOptionIds(config.options);
  const setOptions = (next: SelectOption[]) => onChange({ ...config, options: next });
  const list = listChanges(options, setOptions);

  // Appends an option with a numbered name: with two statuses present, the new one is called
  // "Status 3".
  const add = () => {
    // The random suffix keeps ids apart even when two are made in the same millisecond.
    const id = `option_${Date.now()}_${randomSuffix(4)}`;
    // Colors are taken in turn and start over at the end: if there were 9 of them, the tenth
    // option would get index 9 % 9 = 0, the first color again.
    const color = COLORS[options.length % COLORS.length]?.value;
    setOptions(normalizeSelectOptions([...options, { id, name: `${noun} ${options.length + 1}`, color }]));
    // autoFocus acts only when an input mounts, so the id has to be noted in the same event that
    // adds the option.
    setAddedId(id);
  };
  const move = (id: string, step: 1 | -1) => {
    // Normalizing may change the list, so the position is looked up by id in the result instead of
    // being taken from the row on screen.
    const named = normalizeSelectOptions(options);
    const from = named.findIndex((option) => option.id === id);
    // From index 2, a step of -1 aims at index 1. The arrows are disabled at both ends of the
    // list, which keeps the goal inside it.
    setOptions(moveItem(named, from, from + step));
  };

  // Rows are keyed by id, not by index or name, so an input keeps its focus while its name changes
  // and moves along with its option.
  return (
    <fieldset ref={handOverFocus} className={styles.options}>
      <legend>{type === 'status' ? 'Statuses' : 'Options'}</legend>
      {type === 'status' && (
        <Hint>
          Status options usually represent a workflow. Reorder them to match the sequence you want to see in Talvo.
        </Hint>
      )}
      {options.map(({ id, name, color }, index) => (
        <div key={id} className={styles.option}>
          <input
            className={styles.pill}
            style={{ background: getOptionColor(color) }}
            aria-label={`${noun} ${index + 1} name`}
            placeholder="Option name"
            size={Math.max(name.length, 10)}
            // biome-ignore lint/a11y/noAutofocus: an option that was just added is named next
            autoFocus={id === addedId}
            value={name}
            onFocus={({ target }) => id === addedId && target.select()}
            onChange={({ target }) => list.change(index, { name: target.value })}
            onKeyDown={(event) => {
              if (event.key !== 'Enter') return;
              // Enter would submit the whole dialog.
              event.preventDefault();
              // Enter in the last name goes on to a new option; in an earlier one it does nothing.
              if (index === options.length - 1) add();
            }}
          />
          <span className={styles.optionTools}>
            <span className={styles.color} title="Color">
              <Palette aria-hidden />
              <NativeSelect
                aria-label={`Color of ${name}`}
                options={COLORS}
                value={color}
                onValueChange={(next) => list.change(index, { color: next })}
              />
            </span>
            <ToolButton label={`Move ${name} up`} title="Move up" disabled={index === 0} onClick={() => move(id, -1)}>
              <ArrowUp />
            </ToolButton>
            <ToolButton
              label={`Move ${name} down`}
              title="Move down"
              disabled={index === options.length - 1}
              onClick={() => move(id, 1)}
            >
              <ArrowDown />
            </ToolButton>
            <ToolButton label={`Remove ${name}`} title="Remove option" onClick={() => list.remove(index)}>
              <X />
            </ToolButton>
          </span>
        </div>
      ))}
      <Button variant="ghost" size="sm" onClick={add}>
        + Add {noun}
      </Button>
    </fieldset>
  );
}
