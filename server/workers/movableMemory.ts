/** Small buffers lie together in memory that they share, and copying them takes no time. */
const SMALL_BYTES = 2 ** 16;

/** The memory of those bytes that have one to themselves, for moving it to another thread. */
export const movableMemory = (all: readonly Uint8Array[]): ArrayBuffer[] => [
  ...new Set(
    all.flatMap(({ buffer, byteLength }) =>
      buffer instanceof ArrayBuffer && byteLength === buffer.byteLength && byteLength > SMALL_BYTES ? buffer : [],
    ),
  ),
];
