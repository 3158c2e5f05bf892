import { createContext } from 'react';

/** What the frame does for the page that the address names. */
export interface RoutePageHost {
  /** Loads the page again, after the server has changed it. */
  reload: () => void;
  showCoverOptionsForNoCover: boolean;
  onRequestCoverOptions: () => void;
  onCloseCoverOptions: () => void;
}

/** Null in a row's peek, which has a bar and a cover picker of its own. */
export const RoutePageHostContext = createContext<RoutePageHost | null>(null);
