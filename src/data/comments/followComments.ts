import { CommentService } from './CommentService';

/** Shows what `load` gives: now, and again whenever a page's comments may have changed. Gives the function that ends it. */
export function followComments<Loaded>(
  pageId: string,
  load: () => Promise<Loaded | null>,
  show: (loaded: Loaded) => void,
): () => void {
  let latestLoad = 0;
  const refresh = async () => {
    const ownLoad = ++latestLoad;
    const loaded = await load();
    if (loaded !== null && ownLoad === latestLoad) show(loaded);
  };
  void refresh();
  const unsubscribe = CommentService.subscribeToComments(pageId, refresh, (wasLost) => wasLost && refresh());
  return () => {
    latestLoad += 1;
    unsubscribe();
  };
}
