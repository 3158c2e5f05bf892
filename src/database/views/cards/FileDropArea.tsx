/*
 * Wraps the children in an area that uploads files and then saves them on the row, after those the
 * value already holds. A spinner stands in for the children while an upload runs.
 */
import type { ReactNode } from 'react';
import { PageService } from '../../../data/pages/PageService';
import { Spinner } from '../../../kit';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { useMediaUpload } from '../../cells/values/useMediaUpload';
import { normalizeMediaList } from '../../engine/values/media';
import { useDatabaseSession } from '../../session/session';
import { cellValue } from '../shared/cellValue';
import styles from './cards.module.css';

interface FileDropAreaProps {
  rowId: string;
  property: SchemaProperty;
  children: ReactNode;
}

/** Takes files for a value that is shown as a text. */
export function FileDropArea({ rowId, property, children }: FileDropAreaProps) {
  const { rows, actions } = useDatabaseSession();
  const { isUploading, dropArea } = useMediaUpload(async (added) => {
    // Read when the added files are handed over, not when the area is drawn; a row the session
    // does not hold is fetched.
    const row = rows.getRow(rowId) ?? (await PageService.getPage(rowId));
    // The save replaces the whole list, so the old items go first: two files and one dropped make
    // three.
    const items = normalizeMediaList(cellValue(row, property));
    return actions.saveCell(rowId, property.property_id, [...items, ...added], { shownRow: row });
  });
  return (
    <div className={styles.files} {...dropArea}>
      {isUploading ? <Spinner size="sm" /> : children}
    </div>
  );
}
