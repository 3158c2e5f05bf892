/*
 * Shows a database that is stored as a block of its own inside the page that refers to it. The id
 * comes from the block's data, an effect loads the matching row, and the result is kept together
 * with the id it was requested for. Rendering compares that id with the current one to choose
 * between the spinner, the not-found message and the database.
 */
import { useEffect, useState } from 'react';
import { BackendClient } from '../../core/backend/BackendClient';
import { isUnreachable } from '../../data/autosave/reconnect';
import { holdFailedRequest } from '../../kit/failedRequests';
import { LoadingSpinner } from '../../kit/LoadingSpinner';
import { nonEmptyText } from '../../shared/json';
import type { BlockRecord, EditorBlock } from '../../shared/records';
import { type BlockSlotProps, PageTitleContext, useEditor } from '../page/EditorContext';
import { PageDatabase } from './PageDatabase';

/** The block names the database and holds nothing of it. */
const ignoreChange = () => {};

/**
 * The requested id, kept even when no row came back: a null database means the load ended without
 * one.
 */
type Found = { of: string; database: EditorBlock | null };

/** A database that lives elsewhere, shown in this page. */
export function LinkedDatabaseBlock({ data, isActive, userId }: BlockSlotProps) {
  const { handleRowClick } = useEditor();
  const databaseId = nonEmptyText(data.database_id) ?? nonEmptyText(data.properties?.database_id) ?? '';
  const [found, setFound] = useState<Found | null>(null);
  useEffect(() => {
    if (!databaseId) return;
    let isCurrent = true;
    let stopHolding = () => {};
    const show = (row: BlockRecord | null) => {
      const { id = '', properties = {} } = row ?? {};
      setFound({ of: databaseId, database: row && { id, type: 'database', properties } });
    };
    const load = async () => {
      stopHolding();
      const row = BackendClient.from<BlockRecord>('blocks').select('*').eq('id', databaseId).eq('type', 'database');
      // A rejected request takes the same shape as a returned error, so both are handled below and
      // nothing escapes the unawaited call.
      const { data, error } = await row.single().then(
        (result) => result,
        (error: unknown) => ({ data: null, error }),
      );
      // After cleanup, a late answer must neither replace the newer result nor register a hold
      // that nobody would release.
      if (!isCurrent) return;
      show(data);
      if (isUnreachable(error)) stopHolding = holdFailedRequest(load);
    };
    void load();
    return () => {
      isCurrent = false;
      stopHolding();
    };
  }, [databaseId]);

  // When the id changes, the state still holds the previous database until the new load ends.
  if (databaseId && found?.of !== databaseId) return <LoadingSpinner />;
  if (!found?.database) return <div className="notion-unsupported">Database not found</div>;
  return (
    // It is no part of this page.
    <PageTitleContext value="">
      <PageDatabase
        data={found.database}
        onChange={ignoreChange}
        isActive={isActive}
        userId={userId}
        onRowClick={handleRowClick}
      />
    </PageTitleContext>
  );
}
