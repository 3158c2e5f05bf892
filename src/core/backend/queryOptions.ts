/** For data that fills a form: read anew on each visit, never while it is being edited, and failing at once. */
export const READ_ONCE = {
  staleTime: Number.POSITIVE_INFINITY,
  gcTime: 0,
  retry: false,
  networkMode: 'always',
} as const;
