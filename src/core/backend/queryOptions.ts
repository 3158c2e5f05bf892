import type { Query } from '@tanstack/react-query';

/** For data that fills a form: read anew on each visit, never while it is being edited, and failing at once. */
export const READ_ONCE = {
  staleTime: Number.POSITIVE_INFINITY,
  gcTime: 0,
  retry: false,
  networkMode: 'always',
  /** A form that could not be filled is, once there is a connection. */
  refetchOnReconnect: ({ state }: Pick<Query, 'state'>) => state.status === 'error' && state.data === undefined,
} as const;
