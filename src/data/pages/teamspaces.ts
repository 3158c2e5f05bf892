/*
 * Reads and creates teamspaces in the `teamspaces` table. Both functions raise their failures to
 * the caller, and creating one also needs a signed-in user, whose id is fetched once, before the
 * first attempt.
 */
import { BackendClient } from '../../core/backend/BackendClient';
import { nameHeader } from '../../core/backend/changeNames';
import { logger } from '../../shared/logger';
import type { Teamspace } from '../../shared/records';
import type { Recall } from '../autosave/recall';
import { makeOnce } from '../autosave/reconnect';
import { requireUserId } from '../currentUser';

/** All teamspaces by name. A failure is raised: an empty list would make them vanish from the sidebar. */
export async function getTeamspaces(): Promise<Teamspace[]> {
  const { data, error } = await BackendClient.from<Teamspace>('teamspaces').select('*').order('name', {
    ascending: true,
  });
  if (error) throw error;
  // The database puts "art" after "Zoo".
  return (data ?? []).toSorted((one, other) => one.name.localeCompare(other.name));
}

export async function createTeamspace(name: string, recall?: Recall): Promise<Teamspace> {
  try {
    const values = { name, created_by: await requireUserId() };
    return await makeOnce(
      async (change) => {
        // The name of the change doubles as the row's id, so a repeated attempt upserts the same
        // row instead of adding a second teamspace.
        const { data, error } = await BackendClient.from<Teamspace>('teamspaces')
          .upsert({ id: change.name, ...values })
          .setHeader(...nameHeader(change))
          .select('*')
          .single();
        if (error || !data) throw error ?? new Error('The new teamspace was not returned');
        return data;
      },
      { recall },
    );
  } catch (error) {
    // With `recall.isAsked` set, the failure goes unlogged but still reaches the caller.
    if (!recall?.isAsked) logger.error('Error creating teamspace:', error);
    throw error;
  }
}
