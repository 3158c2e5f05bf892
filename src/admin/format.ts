/** A timestamp in the viewer's own form; one that cannot be read stays as it is. */
export function localTime(text: string): string {
  const time = new Date(text);
  return Number.isNaN(time.getTime()) ? text : time.toLocaleString();
}

export const formatFigure = (value: number | null | undefined, missing = 'Unavailable') =>
  value?.toLocaleString() ?? missing;

export const formatPercentValue = (value: number | string | null | undefined, missing = '—') =>
  value === null || value === undefined || value === '' ? missing : `${value}%`;
