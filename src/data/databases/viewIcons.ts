import { BackendClient } from '../../core/backend/BackendClient';
import { ICON_IMAGES, listUserImages, storeUserImage, type UserImage } from '../blocks/userImages';
import { logged } from '../logged';

const YEAR_SECONDS = 365 * 24 * 3600;

/** A link to an uploaded icon that lasts long enough to be stored in a view. */
export async function signViewIcon(path: string): Promise<string> {
  const { data, error } = await BackendClient.storage.from(ICON_IMAGES.bucket).createSignedUrl(path, YEAR_SECONDS);
  if (!data) throw error;
  return data.signedUrl;
}

export async function uploadViewIcon(userId: string, file: File): Promise<string> {
  return signViewIcon(await storeUserImage(ICON_IMAGES, userId, file));
}

/** The user's latest uploads, with short-lived links for previews. */
export const listViewIcons = (userId: string): Promise<UserImage[]> =>
  logged('Error fetching icon gallery:', () => listUserImages(ICON_IMAGES, userId));
