import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { DatabaseService } from '../../data/databases/DatabaseService';
import { logged } from '../../data/logged';
import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';
import type { SchemaProperty } from '../../shared/databaseTypes';
import { nameReaders, type PropertyReader } from '../engine/formula/readerNames';
import { findReaders } from '../engine/formula/readers';

interface DeletePropertyDialogProps {
  databaseId: string;
  property: SchemaProperty;
  /** The database's properties. */
  properties: readonly SchemaProperty[];
  onClose: () => void;
  onConfirm: () => void;
}

/** Asks first, as nothing brings a column and its values back, and names what reads them. */
export function DeletePropertyDialog({ databaseId, property, properties, ...actions }: DeletePropertyDialogProps) {
  const { property_id: id, property_name: name } = property;
  // What stands in this database is known at once. The server also knows the automations, the views and other databases.
  const [ownReaders] = useState((): PropertyReader[] => {
    const own = properties.map((one) => ({ ...one, database_id: databaseId }));
    const found = findReaders(new Map([[databaseId, own]]), ({ property_id }) => property_id === id);
    return found.map((reader) => ({ type: reader.property_type, name: reader.property_name }));
  });
  const { data: readers = ownReaders } = useQuery({
    queryKey: ['property-readers', databaseId, id],
    queryFn: () =>
      logged('Error looking for what reads a property:', () => DatabaseService.getPropertyReaders(databaseId, id)),
    staleTime: 0,
    gcTime: 0,
  });
  const lacking = readers.length > 0 ? `, and they will be missing in ${nameReaders(readers)}` : '';
  return (
    <ConfirmTrashDialog
      isOpen
      variant="delete"
      title="Delete property"
      description={`Delete "${name}"? The rows of this database will no longer show its values${lacking}. This action cannot be undone.`}
      confirmButtonText="Delete"
      {...actions}
    />
  );
}
