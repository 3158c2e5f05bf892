import { StatePanel } from './States';

/** Stands in place of a part of the application that is on its way. */
export const LoadingSpinner = () => <StatePanel state="loading" />;
