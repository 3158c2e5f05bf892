import { BackendClient } from '../../core/backend/BackendClient';
import { logged } from '../logged';

const HOUR_SECONDS = 3600;
const YEAR_SECONDS = 365 * 24 * HOUR_SECONDS;

const icons = () => BackendClient.storage.from('icons');

/** A link to an uploaded icon; by default one that lasts long enough to be stored in a view. */
export async function signViewIcon(path: string, seconds = YEAR_SECONDS): Promise<string> {
  const { data, error } = await icons().createSignedUrl(path, seconds);
  if (!data) throw error;
  return data.signedUrl;
}

export async function uploadViewIcon(userId: string, file: File): Promise<string> {
  const path = `${userId}/${Date.now()}.${file.name.split('.').at(-1)}`;
  const { error } = await icons().upload(path, file);
  if (error) throw error;
  return signViewIcon(path);
}

/** The user's latest uploads, with short-lived links for previews. */
export function listViewIcons(userId: string): Promise<Array<{ path: string; url: string }>> {
  return logged('Error fetching icon gallery:', async () => {
    const sortBy = { column: 'created_at', order: 'desc' } as const;
    const { data, error } = await icons().list(userId, { limit: 50, offset: 0, sortBy });
    if (error) throw error;
    const signed = await Promise.allSettled(
      (data ?? []).map(async ({ name }) => {
        const path = `${userId}/${name}`;
        return { path, url: await signViewIcon(path, HOUR_SECONDS) };
      }),
    );
    return signed.flatMap((result) => (result.status === 'fulfilled' ? result.value : []));
  });
}
