/*
 * Draws related rows as tags for the cell, its popover and the linking dialog. The props decide
 * what a tag can do: with opensRows the name is a link, and with onRemove a remove button follows.
 * There is no element around the tags, so the caller provides the container.
 */
import { Link2, X } from 'lucide-react';
import type { MouseEvent } from 'react';
import { isPlainClick } from '../../../core/app/historyNavigation';
import { navigateInApp } from '../../../core/links/openLink';
import type { RelatedRowRef } from '../../../shared/databaseTypes';
import { buildPagePath } from '../../../shared/pagePaths';
import styles from './computed.module.css';

interface RelationTagsProps {
  related: readonly RelatedRowRef[];
  /** Whether a click on a name opens its row. */
  opensRows?: boolean;
  /**
   * Disables the remove buttons only; names can still be opened.
   */
  isBusy?: boolean;
  /** Without it the tags cannot be removed. */
  onRemove?: (rowId: string) => void;
}

function openRelatedRow(event: MouseEvent, rowId: string): void {
  // On a card, the click would open the card's own row.
  event.stopPropagation();
  // Other clicks, such as one with a modifier key, are left to the browser, which can then open
  // the link's address in a new tab.
  if (!isPlainClick(event)) return;
  event.preventDefault();
  navigateInApp(buildPagePath(rowId));
}

export function RelationTags({ related, opensRows, isBusy, onRemove }: RelationTagsProps) {
  // The id is the React key, so it has to be unique within the list.
  return related.map(({ id, name, preview }) => {
    const label = (
      <>
        <Link2 aria-hidden />
        <span className={styles.text}>{name}</span>
      </>
    );
    return (
      <span key={id} className={styles.tag} title={name}>
        {opensRows ? (
          <a href={buildPagePath(id)} draggable={false} onClick={(event) => openRelatedRow(event, id)}>
            {label}
          </a>
        ) : (
          label
        )}
        {preview && <span className={styles.preview}>{preview}</span>}
        {onRemove && (
          <button
            type="button"
            title="Remove relation"
            aria-label={`Remove relation to ${name}`}
            data-hands-over-focus
            disabled={isBusy}
            onClick={() => onRemove(id)}
          >
            <X aria-hidden />
          </button>
        )}
      </span>
    );
  });
}
