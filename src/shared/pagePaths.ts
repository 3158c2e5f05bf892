type Query = Record<string, string | number | boolean | null | undefined>;

/** The query parameter of a page link that selects a database view. */
export const VIEW_QUERY_PARAM = 'view';

let siteAddress = '';

/** Sets the address that absolute links begin with, the same in the browser and in the shells. */
export function configureSite(address: string | null | undefined): void {
  siteAddress = withoutTrailingSlashes(address ?? '');
}

function withoutTrailingSlashes(address: string): string {
  let end = address.trim();
  while (end.endsWith('/')) end = end.slice(0, -1);
  return end;
}

function toSearch(parameters: URLSearchParams): string {
  const text = parameters.toString();
  return text && `?${text}`;
}

export function buildPagePath(pageId?: string | null, query: Query = {}): string {
  const parameters = new URLSearchParams();
  for (const [key, value] of Object.entries(query)) {
    if (value !== null && value !== undefined && value !== '') parameters.set(key, String(value));
  }
  const path = pageId ? `/files/editor/${encodeURIComponent(pageId)}` : '/files';
  return path + toSearch(parameters);
}

/** A link that works outside the app. The caller's origin counts only where no site address is set. */
export function buildAbsolutePageUrl(origin: string, pageId?: string | null, query?: Query): string {
  return (siteAddress || withoutTrailingSlashes(origin)) + buildPagePath(pageId, query);
}

export function getViewIdFromSearch(search: string): string | null {
  return new URLSearchParams(search).get(VIEW_QUERY_PARAM)?.trim() || null;
}

/** The query string with another view selected, or none; empty when nothing is left of it. */
export function setViewInSearch(search: string, viewId?: string | null): string {
  const parameters = new URLSearchParams(search);
  if (viewId) parameters.set(VIEW_QUERY_PARAM, viewId);
  else parameters.delete(VIEW_QUERY_PARAM);
  return toSearch(parameters);
}

export function buildViewPath(pageId: string, viewId?: string | null): string {
  return buildPagePath(pageId, { [VIEW_QUERY_PARAM]: viewId });
}

export function buildViewUrl(origin: string, pageId: string, viewId?: string | null): string {
  return buildAbsolutePageUrl(origin, pageId, { [VIEW_QUERY_PARAM]: viewId });
}
