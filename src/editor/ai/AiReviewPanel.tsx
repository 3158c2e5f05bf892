import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import type { PageAiOperation } from '../../shared/pageAiOperations';
import { type EditorSlots, useEditor } from '../page/EditorContext';
import type { PageEditor } from '../page/pageEditor';

const PageAiReview = lazyComponent(async () => ({ default: (await import('./PageAiReview')).PageAiReview }));

/** The slash menu's actions, and the operation that each one runs. */
export const AI_ACTION_OPERATIONS: Readonly<Record<string, PageAiOperation>> = {
  ai_ask: 'ask_ai',
  ai_summarize_page: 'summarize_page',
  ai_continue_writing: 'continue_writing',
  ai_improve_writing: 'improve_writing',
  ai_extract_action_items: 'extract_action_items',
  ai_create_outline: 'create_outline',
  ai_find_questions: 'find_questions',
};

export interface AiRequest {
  editor: PageEditor;
  operation: PageAiOperation;
  blockId: string;
}

/** What was last chosen in a slash menu: a page and a row's peek can be on screen together. */
const latest = createStore<{ request: AiRequest | null }>(() => ({ request: null }));

export const AI_COMMANDS: EditorSlots['commands'] = Object.fromEntries(
  Object.entries(AI_ACTION_OPERATIONS).map(([action, operation]) => [
    action,
    (blockId, { editor }) => {
      if (blockId) latest.setState({ request: { editor, operation, blockId } });
    },
  ]),
);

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
