import { useSyncExternalStore } from 'react';
import { type Day, today } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';

/** The day that a view marks as today. What is added reads `today` when its button is pressed. */
export const useToday = (): Day => useSyncExternalStore(useDatabaseSession().subscribe, today);
