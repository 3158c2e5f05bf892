import { StatePanel } from '../../../kit';

export const LoadingDatabase = () => <StatePanel state="loading" className="database-loading" />;
