// Held at 1.5.1, which has no types: 1.6 crashes Node 20 as it loads.
declare module 'fs-native-extensions' {
  /** Takes the operating system's exclusive lock on an open file; false when somebody else holds it. */
  export function tryLock(fileDescriptor: number): boolean;
}
