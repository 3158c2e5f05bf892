import { Link2, X } from 'lucide-react';
import type { RelatedRowRef } from '../../../shared/databaseTypes';
import styles from './computed.module.css';

interface RelationTagsProps {
  related: readonly RelatedRowRef[];
  isBusy?: boolean;
  /** Without it the tags cannot be removed. */
  onRemove?: (rowId: string) => void;
}

export function RelationTags({ related, isBusy, onRemove }: RelationTagsProps) {
  return related.map(({ id, name, preview }) => (
    <span key={id} className={styles.tag} title={name}>
      <Link2 aria-hidden />
      <span className={styles.text}>{name}</span>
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
  ));
}
