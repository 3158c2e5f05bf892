import { BackendClient } from '../../core/backend/BackendClient';
import { bucketName } from '../../shared/buckets';
import { resolveStoredMediaLocation } from '../blocks/mediaStorage';

/**
 * Where an uploaded profile picture is shown from, whatever server its stored address names; null for any other. A
 * picture elsewhere would tell its host who looks at this person, and when.
 */
export function profilePictureAddress(stored: string | null | undefined): string | null {
  const location = resolveStoredMediaLocation(stored);
  if (!location || bucketName(location.bucketName) !== bucketName('avatars')) return null;
  return BackendClient.storage.from('avatars').getPublicUrl(location.filePath).data.publicUrl;
}
