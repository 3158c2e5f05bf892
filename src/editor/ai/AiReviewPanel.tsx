import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import type { PageAiOperation } from '../../shared/pageAiOperations';
import { type PageCommand, useEditor } from '../page/EditorContext';
import type { PageEditor } from '../page/pageEditor';

const PageAiReview = lazyComponent(async () => ({ default: (await import('./PageAiReview')).PageAiReview }));

export interface AiRequest {
  editor: PageEditor;
  operation: PageAiOperation;
  blockId: string;
}

/** What was last chosen in a slash menu: a page and a row's peek can be on screen together. */
const latest = createStore<{ request: AiRequest | null }>(() => ({ request: null }));

const request =
  (operation: PageAiOperation): PageCommand =>
  (blockId, { editor }) => {
    if (blockId) latest.setState({ request: { editor, operation, blockId } });
  };

export const AI_COMMANDS: Record<PageAiOperation, PageCommand> = {
  ask_ai: request('ask_ai'),
  summarize_page: request('summarize_page'),
  continue_writing: request('continue_writing'),
  improve_writing: request('improve_writing'),
  extract_action_items: request('extract_action_items'),
  create_outline: request('create_outline'),
  find_questions: request('find_questions'),
};

/** The AI's part of an open page, which loads with the first request. */
export function AiReviewPanel() {
  const { editor } = useEditor();
  const request = useStore(latest, (state) => state.request);
  // The request holds the page's editor with its whole history.
  useEffect(
    () => () => latest.setState((state) => (state.request?.editor === editor ? { request: null } : state)),
    [editor],
  );
  return (
    request?.editor === editor && (
      <OverlayPart onCancel={() => latest.setState({ request: null })}>
        <PageAiReview request={request} />
      </OverlayPart>
    )
  );
}
