import { Plus } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { RelationEngine } from '../../../data/computed/RelationEngine';
import { relatedRowSource } from '../../../data/computed/relatedRowSource';
import { cx } from '../../../kit';
import type { PropertyValue, RelatedRowRef, RelationConfig } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { isRecord } from '../../../shared/objects';
import { withComputedValues } from '../../engine/computed/computeValues';
import { normalizeRelationConfig } from '../../engine/values/relations';
import { getComputedValue, getRawPropertyValue } from '../../engine/values/values';
import type { CellProps } from '../cellContext';
import { FailedCell, PendingCell } from './CellStates';
import styles from './computed.module.css';
import { RelationTags } from './RelationTags';
import { isNewRow, useComputedValue } from './useComputedValue';

const RelationLinkDialog = lazy(() => import('./RelationLinkDialog'));

const RELATION_PAGE_SIZE = 20;

/** The entries of a relation's value. An import stores them as texts or as records of several shapes. */
function readRelatedRows(value: PropertyValue): RelatedRowRef[] {
  return (Array.isArray(value) ? value : []).map((entry: unknown, index) => {
    const record = isRecord(entry) ? entry : { title: entry };
    return {
      id: String(record.page_id || record.id || `imported-relation-${index}`),
      name: String(record.title || record.name || record.plain_text || 'Untitled'),
      ...(typeof record.preview === 'string' && { preview: record.preview }),
    };
  });
}

interface RelatedListProps {
  related: readonly RelatedRowRef[];
  config: RelationConfig;
  isBusy?: boolean;
  onRemove?: (rowId: string) => void;
}

function RelatedList({ related, config, ...tags }: RelatedListProps) {
  const [count, setCount] = useState(RELATION_PAGE_SIZE);
  if (config.display_mode === 'count') return <span className={styles.text}>{related.length} related pages</span>;
  const shown = related.slice(0, Math.min(count, config.relation_limit));
  const isAtLimit = shown.length === config.relation_limit;
  return (
    <span className={styles.tags}>
      <RelationTags related={shown} {...tags} />
      {related.length > shown.length &&
        (isAtLimit ? (
          <span className={styles.muted}>+{related.length - shown.length} more</span>
        ) : (
          <button type="button" className={styles.more} onClick={() => setCount(count + RELATION_PAGE_SIZE)}>
            Load more
          </button>
        ))}
    </span>
  );
}

function LinkedRelationCell({ row, property, label, expectsComputedValues }: CellProps) {
  const { showNotification } = useNotification();
  const [isBusy, setBusy] = useState(false);
  const [isLinking, setLinking] = useState(false);
  const propertyId = property.property_id;
  const config = normalizeRelationConfig(property.property_config);
  const { result, refresh } = useComputedValue({
    rowId: row.id,
    known: getComputedValue(row, property) ?? (isNewRow(row) ? { value: [] } : undefined),
    inputs: config,
    isExpected: expectsComputedValues,
    load: async () => {
      const [loaded = row] = await withComputedValues([row], [property], [property], { source: relatedRowSource });
      return getComputedValue(loaded, property) ?? { value: [] };
    },
  });

  const unlink = async (targetId: string) => {
    setBusy(true);
    try {
      await RelationEngine.unlinkPages(row.id, targetId, propertyId);
    } catch (error) {
      showNotification({ message: errorText(error, 'The relation could not be removed.'), type: 'error' });
    } finally {
      setBusy(false);
    }
  };

  if (!result) return <PendingCell text="Loading relations..." />;
  if (result.error) {
    return (
      <FailedCell text="Error loading relations" retryLabel="Retry loading" message={result.error} onRetry={refresh} />
    );
  }
  const related = readRelatedRows(result.value);
  const isBlank = related.length === 0 && config.display_mode !== 'count';
  return (
    <span className={styles.cell}>
      {!isBlank && <RelatedList related={related} config={config} isBusy={isBusy} onRemove={unlink} />}
      <button
        type="button"
        className={cx(styles.add, isBlank ? styles.addFirst : styles.action)}
        title="Add relation"
        aria-label={`Add relation: ${label}${isBlank ? ', No relations' : ''}`}
        aria-haspopup="dialog"
        data-quiet={isBlank ? '' : undefined}
        onClick={() => setLinking(true)}
      >
        <Plus aria-hidden />
        {isBlank && 'Add relation'}
      </button>
      {isLinking && (
        <Suspense>
          <RelationLinkDialog rowId={row.id} propertyId={propertyId} onClose={() => setLinking(false)}>
            <RelationTags related={related.slice(0, config.relation_limit)} isBusy={isBusy} onRemove={unlink} />
          </RelationLinkDialog>
        </Suspense>
      )}
    </span>
  );
}

/** The rows that a row links to. Imported relations are shown as they were stored and cannot be changed. */
export function RelationCell(props: CellProps) {
  const { row, property } = props;
  if (property.property_config.imported_static !== true) return <LinkedRelationCell {...props} />;
  const related = readRelatedRows(getRawPropertyValue(row, property));
  return (
    <span className={styles.cell}>
      {related.length === 0 ? (
        <span data-quiet>No relations</span>
      ) : (
        <RelatedList related={related} config={normalizeRelationConfig(property.property_config)} />
      )}
    </span>
  );
}
