/** The buckets behind the names that stored addresses use for them. */
const BUCKET_NAME_MAP: ReadonlyMap<string, string> = new Map([
  ['media', 'talvo-mindra-media'],
  ['dorudu-reder-images', 'talvo-mindra-media'],
  ['imports', 'talvo-mindra-imports'],
  ['recordings', 'talvo-mindra-recordings'],
  ['icons', 'talvo-mindra-icons'],
  ['cover-images', 'talvo-mindra-cover-images'],
  ['cover_images', 'talvo-mindra-cover-images'],
  ['chat-generations', 'talvo-mindra-chat-generations'],
  ['assets', 'talvo-mindra-assets'],
  ['avatars', 'talvo-mindra-avatars'],
]);

/**
 * A name without an entry comes back as it is. No bucket in the map is itself a key, so resolving
 * a name twice gives the same result as once.
 */
export const bucketName = (name: string) => BUCKET_NAME_MAP.get(name) ?? name;
