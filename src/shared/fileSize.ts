/**
 * Words a byte count in steps of 1024, with a decimal below 10: 1536 gives "1.5 KB"; negative or
 * non-finite counts give empty text.
 */
export function formatFileSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return '';
  if (bytes < 1024) return `${bytes.toLocaleString()} bytes`;
  const power = bytes < 1024 ** 2 ? 1 : bytes < 1024 ** 3 ? 2 : 3;
  const value = bytes / 1024 ** power;
  return `${value >= 10 ? Math.round(value) : Math.round(value * 10) / 10} ${['KB', 'MB', 'GB'][power - 1]}`;
}
