/*
 * Finds out what a changed relation would take away before it is saved, and asks about it. The
 * finder compares the settings from before and after, and gives null where there is nothing to
 * ask. Its result goes unchanged into the dialog, which builds title, text and button from the
 * same three fields.
 */
import { RelationEngine } from '../../../data/computed/RelationEngine';
import { DatabaseService } from '../../../data/databases/DatabaseService';
import { ConfirmTrashDialog } from '../../../kit';
import { nonEmptyText } from '../../../shared/json';
import { nameReaders, type PropertyReader } from '../../engine/formula/readerNames';
import type { EditedDraft } from './propertyDefinitions';

/** What a change of a relation takes from its related database, and from what reads it there. */
export interface LostSide {
  /** The links that go with a related database that is not chosen any more. */
  links: number;
  readers: readonly PropertyReader[];
  isRetargeted: boolean;
}

/** Nothing when nobody would miss anything. */
export async function findLostSide(
  databaseId: string,
  propertyId: string,
  { config: before }: EditedDraft,
  { config: after }: EditedDraft,
): Promise<LostSide | null> {
  // Choosing a database where none was set counts as a change too.
  const isRetargeted = after.database_id !== before.database_id;
  const [relatedId, sideId] = [nonEmptyText(before.database_id), nonEmptyText(before.to_property_id)];
  // There is a side to lose only if both earlier ids are set. It goes when the relation points
  // elsewhere or stops being two-way.
  const isSideLost = relatedId && sideId && (isRetargeted || !after.two_way);
  // The two questions do not depend on each other, so they run at once. Switching off the other
  // side alone leaves the links at 0.
  const [links, readers] = await Promise.all([
    isRetargeted ? RelationEngine.countLinks(databaseId, propertyId) : 0,
    isSideLost ? DatabaseService.getPropertyReaders(relatedId, sideId) : [],
  ]);
  return links > 0 || readers.length > 0 ? { links, readers, isRetargeted } : null;
}

interface LostSideDialogProps {
  /** The relation's name. */
  name: string;
  lost: LostSide;
  onClose: () => void;
  onConfirm: () => void;
}

export function LostSideDialog({ name, lost: { links, readers, isRetargeted }, ...actions }: LostSideDialogProps) {
  const count = links === 1 ? '1 link' : `${links} links`;
  const removed = links > 0 ? `${count} of "${name}" to the rows of the earlier database will be removed. ` : '';
  const missing =
    readers.length > 0
      ? `The related database will no longer show "${name}", and its links will be missing there in ${nameReaders(readers)}. `
      : '';
  // Links are counted only for another database, so the button names them before it looks at the
  // kind of change: 3 links give "Change and remove links", none give "Change", and a hidden side
  // gives "Hide".
  return (
    <ConfirmTrashDialog
      isOpen
      variant="delete"
      title={isRetargeted ? 'Change related database' : 'Hide on related database'}
      description={`${removed}${missing}${isRetargeted ? 'This action cannot be undone.' : 'Showing it there again brings them back.'}`}
      confirmButtonText={links > 0 ? 'Change and remove links' : isRetargeted ? 'Change' : 'Hide'}
      {...actions}
    />
  );
}
