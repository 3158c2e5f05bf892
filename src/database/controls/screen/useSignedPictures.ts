/*
 * Asks for signed addresses of the images in all loaded rows ahead of time, once at the start and
 * again when the rows change.
 */
import { useEffect } from 'react';
import { signAhead } from '../../../data/blocks/mediaStorage';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { normalizeMediaList } from '../../engine/values/media';
import { getFilesProperties } from '../../engine/values/propertyLists';
import { getPropertyValue } from '../../engine/values/values';
import { useDatabaseSession } from '../../session/session';

/** A print shows all loaded rows, also those never scrolled to, but does not wait until their pictures are signed. */
export function useSignedPictures(properties: readonly SchemaProperty[]): void {
  const { rows } = useDatabaseSession();
  useEffect(() => {
    const files = getFilesProperties(properties);
    // Without a files property there is nothing to sign, so the rows are not watched either.
    if (files.length === 0) return;
    const sign = () => {
      const values = rows.getRows().flatMap((row) => files.map((property) => getPropertyValue(row, property)));
      for (const { media_type, preview_url } of values.flatMap((value) => normalizeMediaList(value))) {
        if (media_type === 'image' && preview_url) signAhead(preview_url);
      }
    };
    sign();
    // Only a new order array starts another round; a change that keeps it, such as an edited
    // value, does not.
    return rows.subscribe(({ order }, before) => order !== before.order && sign());
  }, [rows, properties]);
}
