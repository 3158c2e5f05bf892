import { BackendClient } from '../../core/backend/BackendClient';
import { logger } from '../../shared/logger';
import type { Teamspace } from '../../shared/records';
import { saveAsWriter } from '../autosave/leaveGuard';
import { createWithId } from '../createWithId';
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

export async function createTeamspace(name: string, icon: string | null = null): Promise<Teamspace> {
  try {
    const values = { name, created_by: await requireUserId(), ...(icon !== null && { icon }) };
    return await createWithId('teamspace', values, (id) =>
      saveAsWriter(async () => {
        const { data, error } = await BackendClient.from<Teamspace>('teamspaces')
          .upsert({ id, ...values })
          .select('*')
          .single();
        if (error || !data) throw error ?? new Error('The new teamspace was not returned');
        return data;
      }),
    );
  } catch (error) {
    logger.error('Error creating teamspace:', error);
    throw error;
  }
}
