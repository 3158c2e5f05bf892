/*
 * Joins the searched list, the tools of each option, the field for a new one and the question
 * before deleting. The search narrows `shown`, from which both the choices and their tools are
 * drawn, so that their lines match. Choosing, clearing, creating in the field and confirming a
 * deletion end in `finish`, which closes the list. Moving and recoloring leave it open.
 */
import { useRef, useState } from 'react';
import { handOverFocus } from '../../../kit/hand/focusHandover';
import type { SelectOption } from '../../../shared/databaseTypes';
import { restHere } from '../restingFocus';
import { ChoiceDropdown, ClearChoice } from './ChoiceDropdown';
import { DeleteOptionDialog } from './DeleteOptionDialog';
import { OptionChoice, OptionTools } from './OptionChoice';
import { OptionCreator } from './OptionCreator';
import styles from './options.module.css';
import { meantChoice, resolveSelectOption, resolveSelectOptions } from './optionValues';
import type { ChoiceDropdownHost } from './useChoiceTrigger';
import type { OptionHost, OptionList } from './useOptionList';

interface OptionDropdownProps extends ChoiceDropdownHost {
  host: OptionHost;
  list: OptionList;
}

/** The options of a property: to search and choose, to create, and to put in order. */
export function OptionDropdown({ host, list, ...dropdown }: OptionDropdownProps) {
  const { property, value } = host;
  const name = property.property_name || property.name || 'Property';
  const [query, setQuery] = useState('');
  // Counted from 0, unlike the `line` of the grid. Both halves of a line set it, and leaving the
  // element around them resets it, so the tools stay while the pointer crosses from an option to
  // them.
  const [reachedLine, setReachedLine] = useState<number | null>(null);
  const [optionToDelete, setOptionToDelete] = useState<SelectOption | null>(null);

  // Both kinds of property end as an array. Without a chosen option it is empty, and then no Clear
  // button is drawn. Options are ticked by comparing their names with it.
  const chosen = list.isMultiple
    ? resolveSelectOptions(value, list.options)
    : [resolveSelectOption(value, list.options)].filter((option) => option !== null);
  const wanted = query.trim().toLowerCase();
  // A search for " RE " becomes "re" and keeps both "Red" and "Green". An empty search keeps all
  // options, as each name includes the empty string.
  const shown = list.options.filter((option) => option.name.toLowerCase().includes(wanted));

  // The change is made before the list closes, and the focus is settled last.
  const finish = (work: () => unknown) => {
    work();
    dropdown.onClose();
    restHere('entered');
  };
  // OptionCreator writes into this ref and `onLeave` reads it, so typing a new name doesn't render
  // the list again.
  const newName = useRef('');
  // It doesn't go through `finish`, because ChoiceDropdown itself closes or leads on afterwards.
  // With "Red" and "Dark red", typing "red" leaves both in `shown`, but the test for the exact
  // name holds for "Red" alone. The option's own spelling is passed on, not the typed one. On
  // false, ChoiceDropdown moves the focus to the first choice that isn't selected.
  const chooseTyped = () => {
    const option = meantChoice(shown, ({ name }) => name.trim().toLowerCase() === wanted);
    if (option) list.create(option.name);
    return option !== undefined;
  };

  // A search for "Blue" that finds nothing becomes the suggestion for the new option's name. While
  // anything is found, the field starts empty.
  return (
    <ChoiceDropdown
      {...dropdown}
      searchLabel="Search options..."
      query={query}
      onQueryChange={setQuery}
      chooseTyped={chooseTyped}
      onLeave={() => list.create(newName.current)}
    >
      <div ref={handOverFocus} className={styles.scroller}>
        {chosen.length > 0 && <ClearChoice onClear={() => finish(list.clear)} />}
        <div className={styles.options} onPointerLeave={() => setReachedLine(null)}>
          {/* Controls are no part of a list box, so each option's stand beside it, in the same line of the grid. */}
          <div
            className={styles.group}
            role="listbox"
            aria-label={`${name} options`}
            aria-multiselectable={list.isMultiple}
          >
            {shown.map((option, index) => (
              <OptionChoice
                key={option.id}
                option={option}
                line={index + 1}
                isChosen={chosen.some((entry) => entry.name === option.name)}
                onReach={() => setReachedLine(index)}
                onChoose={() => finish(() => list.choose({ ...option }))}
              />
            ))}
          </div>
          {list.canManageOptions && (
            <div className={styles.group}>
              {shown.map((option, index) => (
                <OptionTools
                  key={option.id}
                  option={option}
                  line={index + 1}
                  list={list}
                  isReached={index === reachedLine}
                  onReach={() => setReachedLine(index)}
                  onDelete={() => setOptionToDelete(option)}
                />
              ))}
            </div>
          )}
        </div>
        {shown.length === 0 && <p className={styles.nothing}>{wanted ? 'No matching options' : 'No options yet'}</p>}
      </div>
      <OptionCreator
        suggestion={shown.length === 0 ? query.trim() : ''}
        onCreate={(text) => finish(() => list.create(text))}
        typed={newName}
      />
      {optionToDelete && (
        <DeleteOptionDialog
          names={[optionToDelete.name]}
          onClose={() => setOptionToDelete(null)}
          onConfirm={() => finish(() => list.remove(optionToDelete))}
        />
      )}
    </ChoiceDropdown>
  );
}
