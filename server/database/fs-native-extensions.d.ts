// Held at 1.5.1, which has no types: 1.6 crashes Node 20 as it loads.
declare module 'fs-native-extensions' {
  /** Takes the operating system's lock on an open file, a shared one beside others of its kind; false when it is held. */
  export function tryLock(fileDescriptor: number, options?: { shared: boolean }): boolean;
  /** Lets others share an exclusive lock. */
  export function tryDowngradeLock(fileDescriptor: number): boolean;
}
