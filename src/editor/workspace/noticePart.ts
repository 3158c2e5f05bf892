import { createPart } from '../../core/app/AppPart';

export const trashNotice = createPart(async () => (await import('./TrashNotice')).TrashNotice);

/** After a backup of an earlier version was restored, the server has other files than the open window asks for. */
export const PRELOADED = [trashNotice];
