/*
 * Shows what a cell holds and opens the list to change it. A button without content carries the
 * spoken label and opens the list, while the values are drawn beside it, because the tags of a
 * multi-select hold buttons of their own. Removing a tag writes the shortened array straight to
 * the host; other changes go through the list shared with OptionDropdown.
 */
import { ChevronDown, Plus } from 'lucide-react';
import { useState } from 'react';
import { cx, isTouchFirst } from '../../../kit';
import { isRecord } from '../../../shared/objects';
import { ChosenValues } from './ChosenValues';
import { OptionDropdown } from './OptionDropdown';
import { OptionPill } from './OptionPill';
import styles from './options.module.css';
import { resolveSelectOption } from './optionValues';
import { useChoiceTrigger } from './useChoiceTrigger';
import { type OptionHost, useOptionList } from './useOptionList';

/**
 * An entry can be an object or a bare value: `{ name: 'Red' }` and `'Red'` both give "Red". A
 * missing name gives an empty string, not "undefined".
 */
const nameOf = (option: unknown) => String((isRecord(option) ? option.name : option) ?? '');

/** The value of a select, status or multi-select property, and the list to choose it from. */
export function OptionPicker(host: OptionHost) {
  const { property, value } = host;
  const list = useOptionList(host);
  // `dropdown` is empty while the list is closed, so OptionDropdown is mounted anew at each
  // opening and starts with an empty search.
  const { anchor, trigger, dropdown } = useChoiceTrigger();
  // Until the mouse leaves, the next tag is as wide as the removed one: its cross lies under the pointer, too.
  const [held, setHeld] = useState<{ index: number; width?: number } | null>(null);

  // Anything but an array counts as no tags, so mapping and filtering below need no further check.
  const entries = Array.isArray(value) ? value : [];
  const chosen = list.isMultiple ? null : resolveSelectOption(value, list.options);
  const label = `${property.property_name || property.name || 'Property'} property`;
  const entryNames = entries.map(nameOf);
  // An empty multi-select is announced as "Tags property: Empty", whereas a single select without
  // a value has no name here and is announced by the label alone.
  const names = list.isMultiple ? entryNames.join(', ') || 'Empty' : nameOf(chosen);

  return (
    <div
      ref={anchor}
      className={cx(styles.picker, list.isMultiple && styles.multiple)}
      onPointerLeave={() => setHeld(null)}
    >
      <button {...trigger} type="button" aria-label={names ? `${label}: ${names}` : label} />
      <ChosenValues names={entryNames} isNamed={!list.isMultiple}>
        {list.isMultiple ? (
          <>
            {entries.map((entry, index) => (
              <OptionPill
                // biome-ignore lint/suspicious/noArrayIndexKey: the same option can be stored twice, and a click removes one
                key={index}
                isNamed
                name={nameOf(entry)}
                color={isRecord(entry) ? entry.color : undefined}
                width={held?.index === index ? held.width : undefined}
              >
                <button
                  type="button"
                  className={styles.removeEntry}
                  data-once
                  tabIndex={-1}
                  aria-label={`Remove ${nameOf(entry)}`}
                  onClick={(event) => {
                    event.stopPropagation();
                    // Must be measured before the update, since the next tag then takes over this
                    // index. When the second of three tags goes, the third moves to index 1 and is
                    // drawn in the width held for it.
                    if (!isTouchFirst()) setHeld({ index, width: event.currentTarget.parentElement?.offsetWidth });
                    // Filtering by place removes just the pressed tag: from Red, Blue, Red,
                    // pressing the last leaves Red, Blue. By name, both Reds would go.
                    host.onUpdate?.(entries.filter((_, place) => place !== index));
                    // Enter on this cross would remove the next tag.
                    trigger.ref.current?.focus({ preventScroll: true });
                  }}
                />
              </OptionPill>
            ))}
            {entries.length === 0 && <Plus data-quiet className={styles.hint} aria-hidden />}
          </>
        ) : chosen ? (
          <OptionPill name={names} color={chosen.color} />
        ) : (
          <span data-quiet className={styles.placeholder}>
            Select an option
            <ChevronDown aria-hidden />
          </span>
        )}
      </ChosenValues>
      {dropdown && <OptionDropdown {...dropdown} list={list} host={host} />}
    </div>
  );
}
