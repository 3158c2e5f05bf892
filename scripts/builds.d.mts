export function takeBuild(
  name: string,
  fingerprint: string,
  make: (folder: string) => Promise<void>,
  dist?: string,
): Promise<string>;
