import type { EditorBlock, PageRecord } from '../../shared/records';

/** Adds blocks to the end of a page that is open in an editor, and resolves when they are saved. */
export type PageAppendHandler = (blocks: readonly EditorBlock[], operationKey: string) => Promise<PageRecord>;

const handlers = new Map<string, PageAppendHandler>();
const keyOf = (pageId: string, userId: string) => JSON.stringify([userId, pageId]);

export function registerPageAppendHandler(pageId: string, userId: string, handler: PageAppendHandler): () => void {
  const key = keyOf(pageId, userId);
  handlers.set(key, handler);
  return () => {
    if (handlers.get(key) === handler) handlers.delete(key);
  };
}

export const getPageAppendHandler = (pageId: string, userId: string) => handlers.get(keyOf(pageId, userId));
