import type { ReactElement } from 'react';

/** Row icons. A long list renders hundreds, so each is a single path and one shared element. */
const icon = (path: string): ReactElement => (
  <svg
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth="2"
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
  >
    <path d={path} />
  </svg>
);

export const gripIcon = icon('M9 5h.01M9 12h.01M9 19h.01M15 5h.01M15 12h.01M15 19h.01');
export const toggleIcon = icon('m9 18 6-6-6-6');
export const pageIcon = icon(
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8l6 6v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5M16 13H8M16 17H8',
);
export const addIcon = icon('M5 12h14M12 5v14');
export const starIcon = icon('M12 2.2 15 8.3l6.7 1-4.9 4.7 1.2 6.7-6-3.2-6 3.2 1.2-6.7L2.3 9.3l6.7-1z');
export const moreIcon = icon('M5 12h.01M12 12h.01M19 12h.01');
