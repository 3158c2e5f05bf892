/*
 * Shows where a share can be saved and how. The search text, the places found, the chosen place,
 * the default and the save mode are held by the choice object passed in; clicks and typing call
 * its methods, and the new values come back with the next render. A loading line stands above the
 * list while places load or the account changes, and the modes follow below it.
 */
import { Database, FileText, Star } from 'lucide-react';
import type { ShareDestination } from '../../core/shares/shareTypes';
import { Button } from '../../kit/Button';
import { Input } from '../../kit/Input';
import { LazyRows } from '../../kit/LazyRows';
import { StateLine } from '../../kit/States';
import { StatusBadge } from '../../kit/StatusBadge';
import capture from '../capture.module.css';
import styles from './ShareSaveDialog.module.css';
import type { ShareChoice } from './useShareChoice';

/**
 * Must have a text for each destination type, since a row looks its label up here by entry.type.
 */
const TYPE_TEXTS = { root: 'Root', page: 'Page', database: 'Database' };

interface PickerProps {
  choice: ShareChoice;
  /**
   * Blocks the rows and the modes. The search field follows choice.isChecking instead, so it stays
   * usable while an account is being switched.
   */
  disabled: boolean;
}

/**
 * One place, with a button that picks it and a star that makes it the default or removes it as
 * such. The root has no star. Picking and starring are separate: a place can be the default
 * without being the chosen one.
 */
function ShareDestinationRow({ entry, choice, disabled }: PickerProps & { entry: ShareDestination }) {
  const isDefault = entry.id === choice.defaultId;
  const Icon = entry.type === 'database' ? Database : FileText;
  return (
    <li className={styles.row}>
      <button
        type="button"
        className={styles.entry}
        aria-pressed={entry.id === choice.destination.id}
        disabled={disabled}
        onClick={() => choice.pick(entry)}
      >
        <Icon aria-hidden size={16} />
        <span className={styles.oneLine}>{entry.title}</span>
        {isDefault && <StatusBadge>Default</StatusBadge>}
        <small className={capture.muted}>{TYPE_TEXTS[entry.type]}</small>
      </button>
      {entry.type !== 'root' && (
        <Button
          variant="ghost"
          size="icon"
          aria-label={`${isDefault ? 'Remove' : 'Set'} ${entry.title} as default share destination`}
          title={isDefault ? 'Remove default destination' : 'Set as default destination'}
          aria-pressed={isDefault}
          disabled={disabled}
          onClick={() => choice.toggleDefault(entry)}
        >
          <Star aria-hidden fill={isDefault ? 'currentColor' : 'none'} />
        </Button>
      )}
    </li>
  );
}

export function DestinationPicker({
  choice,
  disabled,
  isSwitchingAccount,
}: PickerProps & { isSwitchingAccount: boolean }) {
  // With more than one entry already listed, loading is described as reloading; with none or one
  // it reads as a first load. The text for an empty list is held back until loading ends. A single
  // mode leaves nothing to choose, so its fieldset is disabled.
  const { entries, modes, isLoading } = choice;
  return (
    <>
      <Input
        type="search"
        aria-label="Search pages and databases"
        placeholder="Search pages and databases"
        value={choice.search}
        disabled={choice.isChecking}
        onChange={({ target }) => choice.setSearch(target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          // Enter would submit the form and save the share to the top level.
          event.preventDefault();
          // With no match or several, Enter does nothing, since it would be unclear which place is
          // meant.
          if (entries.length === 1 && entries[0]) choice.pick(entries[0]);
        }}
      />
      {(isLoading || isSwitchingAccount) && (
        <StateLine state="loading">
          {isSwitchingAccount || entries.length > 1
            ? 'Reloading destinations for this account...'
            : 'Loading destinations...'}
        </StateLine>
      )}
      {entries.length === 0 && !isLoading && <p className={capture.muted}>No pages found</p>}
      <section className={styles.list} aria-label="Save location" data-scrolls>
        <LazyRows rows={entries}>
          {(entry) => (
            <ShareDestinationRow key={`${entry.type}:${entry.id}`} entry={entry} choice={choice} disabled={disabled} />
          )}
        </LazyRows>
      </section>
      <fieldset className={styles.modes} disabled={disabled || modes.length === 1}>
        <legend>Save mode</legend>
        {modes.map(({ id, label, description }) => (
          <button
            key={id}
            type="button"
            className={styles.mode}
            aria-pressed={id === choice.mode}
            onClick={() => choice.setMode(id)}
          >
            <strong>{label}</strong>
            <small className={capture.muted}>{description}</small>
          </button>
        ))}
      </fieldset>
    </>
  );
}
