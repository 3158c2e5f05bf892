import { apiRequest } from '../../../core/backend/apiRequest';

export type ChartImageFormat = 'png' | 'svg';

export const EXPORT_FAILURE = 'Could not export the chart. Please try again.';
const MEDIA_TYPES = { png: 'image/png', svg: 'image/svg+xml' };

interface ChartExportRequest {
  databaseId: string;
  viewId: string;
  rowIds: readonly string[];
  format: ChartImageFormat;
}

/** The image that the server draws of a saved chart view. The message of a failure is meant for the user. */
export async function requestChartExport(request: ChartExportRequest): Promise<Blob> {
  const image = await apiRequest<Blob>('/v1/database-query/chart-export', {
    method: 'POST',
    // Dates are grouped by the days that the screen shows.
    body: { ...request, timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone },
    cache: 'no-store',
    as: 'blob',
    noSessionMessage: 'Sign in again to export this chart.',
    fallbackMessage: EXPORT_FAILURE,
  });
  if (image.size === 0 || image.type.split(';')[0]?.trim().toLowerCase() !== MEDIA_TYPES[request.format]) {
    throw new Error('The chart export response was not a valid image. Please try again.');
  }
  return image;
}

export function chartFileName(viewName: string, format: ChartImageFormat): string {
  const stem = viewName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return `${stem.slice(0, 180) || 'chart'}.${format}`;
}
