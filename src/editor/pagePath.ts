/** The address of a page inside the app. */
export function pagePath(pageId: string): string {
  return `/files/editor/${encodeURIComponent(pageId)}`;
}
