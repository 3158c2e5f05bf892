/*
 * Shows the people of a row as tags and opens a searchable list to add or remove them. Typed text
 * goes through a short pause to the people service, and if that fails, the last unsearched list is
 * filtered instead. The chosen people are not kept here: each choice builds a complete new list,
 * passes it to onUpdate and shows up once the parent sends the new value down. Pressing Enter
 * during a search is remembered and acted on when the answer arrives.
 */
import { Check } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { registerAccountCache } from '../../../core/accountCaches';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { MentionService, type MentionTarget } from '../../../data/comments/MentionService';
import { containsText } from '../../../data/textSearch';
import { cx } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import { StateLine } from '../../../kit/States';
import type { PropertyValue } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { ChoiceDropdown, ClearChoice } from '../options/ChoiceDropdown';
import { ChosenValues } from '../options/ChosenValues';
import optionStyles from '../options/options.module.css';
import { meantChoice } from '../options/optionValues';
import { type ChoiceDropdownHost, useChoiceTrigger } from '../options/useChoiceTrigger';
import { useUserNames } from './UserDisplay';
import styles from './values.module.css';
import { EMPTY, personNameOf } from './valueTexts';

interface PeoplePickerProps {
  label: string;
  value: PropertyValue;
  /**
   * Gets the complete new list with each change, and an empty one when the choice is cleared.
   */
  onUpdate: (people: PropertyValue) => unknown;
}

const SHOWN_PEOPLE = 20;
const TYPING_PAUSE_MS = 150;

/** The list as it was last read without a search. It stands in when people cannot be loaded. */
let lastPeople: readonly MentionTarget[] = [];
// The list lives in the module and outlasts every dropdown, so the account caches get a way to
// empty it; names read for one account should not appear under another.
registerAccountCache(() => {
  lastPeople = [];
});

/**
 * Never rejects because of a failed read: it then answers from the remembered list and sets
 * hasFailed. The query travels with the answer, so the caller can tell which text it belongs to.
 */
async function findPeople(query: string) {
  try {
    const people = await MentionService.readPeople(query, SHOWN_PEOPLE);
    // Only the unsearched list is remembered. A search result is already narrowed and would hide
    // people from a later fallback.
    if (!query) lastPeople = people;
    return { query, people };
  } catch {
    const people = lastPeople.filter(
      ({ title, subtitle }) => containsText(title, query) || containsText(subtitle, query),
    );
    return { query, people, hasFailed: true };
  }
}

/** The people found for a text; the last answer stays until the next one is there. */
function usePeople(query: string) {
  // A state without a query belongs to no text. It keeps people on the screen while they are asked
  // for again.
  const [found, setFound] = useState<{ query?: string; people: readonly MentionTarget[]; hasFailed?: boolean }>();
  // Derived and not stored, so it is true in the very render in which the text changes. On the
  // first render undefined differs from '', so opening the list loads it.
  const isLoading = found?.query !== query;
  useEffect(() => {
    if (!isLoading) return;
    let isCurrent = true;
    // Typing "an" within the pause clears the timer for "a", and only "an" is asked for. An empty
    // text is asked for without a pause.
    const timer = setTimeout(
      async () => {
        const answer = await findPeople(query);
        if (isCurrent) setFound(answer);
      },
      query ? TYPING_PAUSE_MS : 0,
    );
    return () => {
      // Clearing the timer cannot stop a request already sent, so its late answer is dropped by
      // this flag.
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [query, isLoading]);
  return {
    people: found?.people ?? [],
    isLoading,
    hasFailed: !isLoading && found?.hasFailed === true,
    // Leaves out the query, which makes isLoading true and runs the effect again for the same
    // text. It also hides the failure message meanwhile.
    retry: () => setFound({ people: found?.people ?? [] }),
  };
}

/**
 * Entries come as records with id or user_id, or as the bare id. All three have to match, or
 * someone already chosen would be added a second time.
 */
const isPerson = (entry: unknown, id: string) =>
  isRecord(entry) ? entry.id === id || entry.user_id === id : entry === id;

export function PersonTags({ people }: { people: readonly unknown[] }) {
  useUserNames();
  return people.map((person, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: imported people may have no id, and the list is drawn as it stands
    <span key={index} className={styles.person} title={personNameOf(person)}>
      {personNameOf(person)}
    </span>
  ));
}

/** The people of a row, and the list of everybody to choose them from. */
export function PeoplePicker({ label, value, onUpdate }: PeoplePickerProps) {
  // A value that is not a list counts as nobody chosen.
  const people = Array.isArray(value) ? value : [];
  const names = people.map(personNameOf);
  // The dropdown is mounted only while it is open, so each opening starts with an empty search.
  const { anchor, trigger, dropdown } = useChoiceTrigger();

  return (
    <div ref={anchor} className={cx(optionStyles.picker, optionStyles.multiple)}>
      <button {...trigger} type="button" data-opens-value aria-label={`Edit ${label}: ${names.join(', ') || EMPTY}`} />
      <ChosenValues names={names} isNamed>
        {people.length > 0 ? (
          <PersonTags people={people} />
        ) : (
          <span data-quiet className={styles.placeholder}>
            {EMPTY}
          </span>
        )}
      </ChosenValues>
      {dropdown && <PeopleDropdown {...dropdown} label={label} chosen={people} onUpdate={onUpdate} />}
    </div>
  );
}

interface PeopleDropdownProps extends ChoiceDropdownHost {
  label: string;
  chosen: readonly unknown[];
  onUpdate: (people: PropertyValue) => unknown;
}

/** Stays open while several people are chosen. */
function PeopleDropdown({ label, chosen, onUpdate, ...dropdown }: PeopleDropdownProps) {
  const { showNotification } = useNotification();
  const [query, setQuery] = useState('');
  // Lowercased for comparing names here, while the search gets the trimmed text in its own case. A
  // space at the end therefore starts no new search.
  const wanted = query.trim().toLowerCase();
  const { people, isLoading, hasFailed, retry } = usePeople(query.trim());
  const toggle = ({ id, title, subtitle }: MentionTarget) => {
    const others = chosen.filter((entry) => !isPerson(entry, id));
    // If nothing was filtered out, the person was not chosen yet. With two chosen and one of them
    // pressed, others has one entry, 1 is not 2, and the shorter list is passed on.
    const isAdded = others.length === chosen.length;
    onUpdate(isAdded ? [...chosen, { id, name: title, ...(subtitle && { email: subtitle }) }] : others);
  };
  // Enter takes the first one found, also when it is pressed before the answer is there.
  const [isEnterPressed, setEnterPressed] = useState(false);
  // Unlike toggle it never removes anyone, so typing the name of a chosen person leaves them
  // chosen.
  const add = (person: MentionTarget) => {
    if (!chosen.some((entry) => isPerson(entry, person.id))) toggle(person);
  };
  // An effect event reads the newest people and query without making the effect depend on them.
  // Otherwise each new list would run the effect again.
  const takeFirst = useEffectEvent(() => {
    // Reset first, so one press adds at most one person, also when nobody was found.
    setEnterPressed(false);
    const [first] = people;
    if (!first || !query.trim()) return;
    add(first);
    setQuery('');
  });
  useEffect(() => {
    if (isEnterPressed && !isLoading) takeFirst();
  }, [isEnterPressed, isLoading]);
  const chooseTyped = () => {
    const choose = (found: readonly MentionTarget[]) => {
      const person = meantChoice(found, ({ title }) => title.toLowerCase() === wanted);
      // While loading, choose runs after chooseTyped has returned, so its result reaches nobody
      // and a missing match has to be announced here. Once loaded, several people without a clear
      // match give false and no message.
      if (person) add(person);
      else if (isLoading || found.length === 0)
        showNotification({ message: `Nobody was added: "${query.trim()}" names no single person.` });
      return person !== undefined || found.length === 0;
    };
    if (!isLoading) return choose(people);
    // Whoever types goes on before the answer is there.
    void findPeople(query.trim()).then((answer) => choose(answer.people));
    // Returned before the search has ended, so it says only that the text was taken up, not that
    // someone was added.
    return true;
  };
  // Names from an import or a form belong to nobody who could be found, and are taken away one by one all the same.
  const strangers = isLoading
    ? []
    : chosen.filter(
        (entry) => !people.some(({ id }) => isPerson(entry, id)) && personNameOf(entry).toLowerCase().includes(wanted),
      );
  return (
    <ChoiceDropdown
      {...dropdown}
      searchLabel="Search people..."
      query={query}
      onQueryChange={(typed) => {
        // An Enter pressed for the earlier text must not pick somebody from the answer to the new
        // one.
        setEnterPressed(false);
        setQuery(typed);
      }}
      onEnter={() => setEnterPressed(true)}
      chooseTyped={chooseTyped}
    >
      {chosen.length > 0 && (
        <ClearChoice
          onClear={() => {
            onUpdate([]);
            dropdown.onClose();
          }}
        />
      )}
      <div
        className={optionStyles.scroller}
        role="listbox"
        aria-label={label}
        aria-multiselectable
        aria-busy={isLoading}
      >
        {strangers.map((entry, index) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: as in the tags
            key={index}
            type="button"
            role="option"
            aria-selected
            data-choice
            className={cx(popup.line, optionStyles.option)}
            onClick={() => onUpdate(chosen.filter((other) => other !== entry))}
          >
            <span className={styles.personLine}>{personNameOf(entry)}</span>
            <Check aria-hidden />
          </button>
        ))}
        {people.map((person) => {
          // Uses the same test as toggle, so the check mark and what a press does agree.
          const isChosen = chosen.some((entry) => isPerson(entry, person.id));
          return (
            <button
              key={person.id}
              type="button"
              role="option"
              aria-selected={isChosen}
              data-choice
              className={cx(popup.line, optionStyles.option)}
              onClick={() => toggle(person)}
            >
              <span className={styles.personLine}>
                {person.title}
                {person.subtitle && person.subtitle !== person.title && <small>{person.subtitle}</small>}
              </span>
              {isChosen && <Check aria-hidden />}
            </button>
          );
        })}
      </div>
      {hasFailed && (
        <StateLine state="failed" className={optionStyles.nothing} onRetry={retry}>
          Could not load people.
        </StateLine>
      )}
      {people.length + strangers.length === 0 && !hasFailed && (
        <p className={optionStyles.nothing}>{isLoading ? 'Looking for people...' : 'Nobody found'}</p>
      )}
    </ChoiceDropdown>
  );
}
