import { storedMediaAddress } from '../blocks/mediaStorage';
import { ICON_IMAGES, listUserImages, storeUserImage, type UserImage } from '../blocks/userImages';
import { logged } from '../logged';

/** The address to store in a view: an icon is signed whenever it is shown. */
export const viewIconAddress = (path: string): string => storedMediaAddress(ICON_IMAGES.bucket, path);

export async function uploadViewIcon(userId: string, file: File): Promise<string> {
  return viewIconAddress(await storeUserImage(ICON_IMAGES, userId, file));
}

/** The user's latest uploads, with short-lived links for previews. */
export const listViewIcons = (userId: string): Promise<UserImage[]> =>
  logged('Error fetching icon gallery:', () => listUserImages(ICON_IMAGES, userId));
