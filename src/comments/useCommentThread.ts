import { useCallback, useEffect, useRef, useState } from 'react';
import { useNotification } from '../core/notices/NotificationProvider';
import { type CommentNode, type CommentRecord, CommentService } from '../data/comments/CommentService';
import { errorMessage } from '../shared/errorText';
import { asRecord } from '../shared/json';

/** The server refuses a comment that is too long, for example, and says why. Another attempt would not help. */
const isRefusal = (error: unknown) => asRecord(error).code === 'P0001';

export interface CommentThreadState {
  comments: CommentNode[];
  /** The comments were read at least once. */
  isKnown: boolean;
  isLoading: boolean;
  hasLoadError: boolean;
  reload: () => Promise<void>;
  isSaving: boolean;
  /** What went wrong with the last change. */
  saveError: string | null;
  clearSaveError: () => void;
  /** Makes one change at a time and loads the thread again; false when it failed or another one was running. */
  change: (work: () => Promise<unknown>, failure: string) => Promise<boolean>;
}

/** The comments on one thing, kept up to date while they are shown. */
export function useCommentThread(
  blockId: string,
  pageId: string,
  onCountChange?: (count: number) => void,
): CommentThreadState {
  const [comments, setComments] = useState<CommentNode[]>([]);
  const [isKnown, setKnown] = useState(false);
  const [isLoading, setIsLoading] = useState(true);
  const [hasLoadError, setHasLoadError] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const [saveError, setSaveError] = useState<string | null>(null);
  const lastLoad = useRef(0);
  const isBusy = useRef(false);
  const onCount = useRef(onCountChange);
  useEffect(() => {
    onCount.current = onCountChange;
  });

  const reload = useCallback(async () => {
    lastLoad.current += 1;
    const load = lastLoad.current;
    setIsLoading(true);
    setHasLoadError(false);
    try {
      const loaded = await CommentService.getBlockComments(blockId);
      if (load !== lastLoad.current) return;
      setComments(loaded);
      setKnown(true);
      onCount.current?.(loaded.filter((comment) => !comment.is_resolved).length);
    } catch (error) {
      console.error('Error loading comments:', error);
      if (load === lastLoad.current) setHasLoadError(true);
    }
    if (load === lastLoad.current) setIsLoading(false);
  }, [blockId]);

  useEffect(() => {
    void reload();
    return () => {
      lastLoad.current += 1;
    };
  }, [reload]);

  useEffect(() => {
    if (!pageId) return;
    const onChange = (_: unknown, comment: Partial<CommentRecord>) => {
      if (comment.block_id === blockId) void reload();
    };
    // Comments written before the channel connected, or while it was down, were not announced.
    return CommentService.subscribeToComments(pageId, onChange, reload);
  }, [pageId, blockId, reload]);

  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  const { showNotification } = useNotification();

  const change = useCallback(
    async (work: () => Promise<unknown>, failure: string) => {
      if (isBusy.current) return false;
      isBusy.current = true;
      setIsSaving(true);
      setSaveError(null);
      try {
        await work();
        void reload();
        return true;
      } catch (error) {
        console.error('Comment operation failed:', error);
        const message = isRefusal(error) ? errorMessage(error) : failure;
        setSaveError(message);
        if (!isShown.current) showNotification({ message });
        return false;
      } finally {
        isBusy.current = false;
        setIsSaving(false);
      }
    },
    [reload, showNotification],
  );
  const clearSaveError = useCallback(() => setSaveError(null), []);

  return { comments, isKnown, isLoading, hasLoadError, reload, isSaving, saveError, clearSaveError, change };
}
