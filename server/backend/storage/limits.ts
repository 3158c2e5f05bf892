import { MEGABYTE } from '../../http/body';

const LIMITS_IN_MEGABYTES = new Map([
  ['talvo-mindra-avatars', 10],
  ['talvo-mindra-icons', 10],
  ['talvo-mindra-cover-images', 25],
  ['talvo-mindra-chat-generations', 200],
  ['talvo-mindra-assets', 200],
  ['talvo-mindra-media', 2048],
  ['talvo-mindra-imports', 2048],
  // Nobody chose its size: what the disk and the account's share hold is known when it begins.
  ['talvo-mindra-recordings', Number.POSITIVE_INFINITY],
]);

/** The most bytes that one upload to a bucket may have. */
export const uploadLimit = (bucket: string) => (LIMITS_IN_MEGABYTES.get(bucket) ?? 10) * MEGABYTE;
