/** A row of `profiles`. */
export interface UserProfile {
  id: string;
  username: string | null;
  full_name: string | null;
  email: string | null;
  bio: string | null;
  avatar_url: string | null;
  updated_at: string | null;
}

export type ProfileForm = Record<'username' | 'full_name' | 'email', string>;
export type FieldErrors = Partial<Record<keyof ProfileForm, string>>;

export const USERNAME_TAKEN = 'This username is already taken';
/**
 * Used both for the declared type here and for a file that fails to decode during upload in
 * profileStore, so the two refusals read the same.
 */
export const NOT_AN_IMAGE = 'Please upload a valid image (JPEG, PNG, or WebP)';
export const AVATAR_TYPES = ['image/jpeg', 'image/png', 'image/webp'];
const MAX_AVATAR_BYTES = 5 * 1024 * 1024;

/** Why this file cannot be an avatar; null when it can. */
export function avatarRefusal({ type, size }: Pick<File, 'type' | 'size'>): string | null {
  // The type is tested before the size, so an oversized PDF is refused for its type. The size
  // limit is inclusive: 5,242,880 bytes pass and one more is refused.
  if (!AVATAR_TYPES.includes(type)) return NOT_AN_IMAGE;
  return size > MAX_AVATAR_BYTES ? 'Image size should be less than 5MB' : null;
}

/** Storage addresses are built without escaping, so a "#" or "?" in the name would cut the path short. */
export const avatarExtension = (fileName: string) =>
  fileName.slice(fileName.lastIndexOf('.') + 1).replace(/[^\w-]/g, '_');

export function validateProfileForm({ username, email }: Pick<ProfileForm, 'username' | 'email'>): FieldErrors {
  const errors: FieldErrors = {};
  // `\W` covers everything outside ASCII letters, digits and underscore, so "zoë" and "a b" are
  // refused. An empty username passes both tests, which makes it optional; "ab" fails the second.
  if (/\W/.test(username)) errors.username = 'Username can only contain letters, numbers, and underscores';
  else if (username && username.length < 3) errors.username = 'Username must be at least 3 characters long';
  if (!email) errors.email = 'Email is required';
  else if (!/\S@\S+\.\S/.test(email)) errors.email = 'Please enter a valid email address';
  return errors;
}

export const displayNameOf = ({ username, full_name, email }: ProfileForm): string =>
  username || full_name || email.split('@')[0] || 'User';

export function initialsOf({ username, full_name, email }: ProfileForm): string {
  const words = (full_name || username || email || 'U').split(' ').filter(Boolean);
  // Repeated blanks leave empty words, which are dropped before the first two are taken: "Ada
  // King Noel" gives "AK". Destructuring takes a whole code point, so a surrogate pair is not
  // split.
  return words
    .slice(0, 2)
    .map(([first = '']) => first.toUpperCase())
    .join('');
}
