const listeners = new Set<() => void>();

/**
 * Calls back when the live feed may have missed changes, as after a lost connection, until the returned function is called.
 * For connections and caches; whoever shows something names a way to read it again where they follow its changes.
 */
export function onMissedChanges(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** What is shown somewhere, and must be read again after a gap in which nobody told of changes. */
export class Readers {
  readonly #reads = new Set<() => void>();

  /** Gives the function that ends it. */
  add(read: () => void): () => void {
    const own = () => read();
    this.#reads.add(own);
    return () => this.#reads.delete(own);
  }

  /** Many windows may be back at the same time: those that nobody looks at read when somebody does. */
  readonly readAgain = (): void => {
    if (globalThis.document?.hidden) document.addEventListener('visibilitychange', this.readAgain, { once: true });
    else for (const read of [...this.#reads]) read();
  };
}

const workspace = new Readers();

/** For what follows the workspace's own feed. */
export const readAfterGaps = (read: () => void): (() => void) => workspace.add(read);

export function reportMissedChanges(): void {
  for (const listener of listeners) listener();
  // By now the caches are empty.
  workspace.readAgain();
}
