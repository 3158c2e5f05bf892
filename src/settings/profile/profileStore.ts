import { saveAs } from '../../core/accountSaves';
import { BackendClient } from '../../core/backend/BackendClient';
import type { AuthUser } from '../../core/backend/types';
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { avatarExtension, NOT_AN_IMAGE, type UserProfile } from './profileRules';

const profiles = () => BackendClient.from<UserProfile>('profiles');
const avatars = () => BackendClient.storage.from('avatars');

export const isUsernameTaken = (error: unknown) => asRecord(error).code === '23505';
/** The server keeps a profile's address equal to the account's, so that nobody can pass as somebody else. */
export const isEmailRefused = (error: unknown) => asRecord(error).code === '42501';

/** The newest save of each account, also of a form that has been left. */
const lastSaves = new Map<string, Promise<unknown>>();

/** Runs the save of a form. One that is opened before it ends waits for it, or it would show the old values. */
export function saveForm<Result>(userId: string, save: () => Promise<Result>): Promise<Result> {
  const saved = saveAs(userId, save);
  lastSaves.set(
    userId,
    saved.catch(() => {}),
  );
  return saved;
}
export const lastSaveEnded = async (userId: string): Promise<unknown> => lastSaves.get(userId);

export async function readProfile(userId: string): Promise<UserProfile | null> {
  const { data, error } = await profiles().select().eq('id', userId).maybeSingle();
  if (error) throw error;
  return data;
}

/** Makes the user's row from what the sign-in knows. Null when it cannot be made. */
async function createProfile(user: AuthUser): Promise<UserProfile | null> {
  const { data, error } = await profiles()
    .insert({
      id: user.id,
      email: user.email,
      full_name: user.user_metadata?.full_name ?? '',
      username: user.user_metadata?.username ?? '',
    })
    .select()
    .single();
  if (error) logger.error('Error creating profile:', error);
  return data;
}

/** The user's row; it is created at the first visit. */
export async function loadProfile(user: AuthUser): Promise<UserProfile | null> {
  return (await readProfile(user.id)) ?? createProfile(user);
}

/** The account menus take the name and the picture from the signed-in user, not from the profile. */
async function mirrorToAuthUser({ full_name, avatar_url }: Partial<UserProfile>): Promise<void> {
  const { error } = await BackendClient.auth.updateUser({ data: { full_name, avatar_url } });
  if (error) logger.warn('Could not update auth user metadata:', error);
}

/** Changes these fields of the user's row and no others, and gives the row. */
export async function saveProfile(userId: string, fields: Partial<UserProfile>): Promise<UserProfile> {
  const row = { ...fields, id: userId, updated_at: new Date().toISOString() };
  // An empty name can belong to one account only.
  if (row.username === '') row.username = null;
  const { data, error } = await profiles().upsert(row, { onConflict: 'id' }).select().single();
  if (error || !data) throw error ?? new Error('The saved profile was not returned');
  if ('full_name' in fields || 'avatar_url' in fields) await mirrorToAuthUser(fields);
  // Database entries show names and pictures from a cache.
  import('../../data/users/UserInfoService').then(
    ({ UserInfoService }) => UserInfoService.clearCache(),
    (failure: unknown) => logger.warn('Could not refresh the names in databases:', failure),
  );
  return data;
}

/** A picture that lies elsewhere, such as at a sign-in provider, has no object here. */
async function removeAvatarObject(userId: string, address: string): Promise<void> {
  const [folder, name = ''] = address.split('/').slice(-2);
  if (folder !== userId) return;
  const { error } = await avatars().remove([`${userId}/${decodeURIComponent(name)}`]);
  if (error) throw error;
}

/** A file's type comes from its name, so only decoding shows that it holds a picture. */
async function requireImage(file: File): Promise<void> {
  try {
    (await createImageBitmap(file)).close();
  } catch (cause) {
    throw new Error(NOT_AN_IMAGE, { cause });
  }
}

/** Gives the new picture's address. The old picture goes last, so that a failure leaves it in place. */
export async function uploadAvatar(userId: string, file: File, oldAddress: string): Promise<string> {
  await requireImage(file);
  const path = `${userId}/${generateUuid()}.${avatarExtension(file.name)}`;
  const { error } = await avatars().upload(path, file, { cacheControl: '3600', upsert: true });
  if (error) throw error;
  const address = avatars().getPublicUrl(path).data.publicUrl;
  await saveProfile(userId, { avatar_url: address });
  await removeAvatarObject(userId, oldAddress).catch((failure: unknown) =>
    logger.warn('Could not remove old avatar:', failure),
  );
  return address;
}

export async function removeAvatar(userId: string, address: string): Promise<void> {
  await removeAvatarObject(userId, address);
  await saveProfile(userId, { avatar_url: null });
}
