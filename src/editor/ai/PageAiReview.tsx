/*
 * Keeps one `AiReview` for the open page, gives it the page and the user's settings, starts it for
 * each request, and shows whatever review its store holds.
 */
import { use, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { SettingsContext } from '../../core/settings/SettingsProvider';
import { normalizeProvider } from '../../shared/aiProviders';
import { asRecord } from '../../shared/json';
import { extractTitle } from '../../shared/titles';
import { useEditor } from '../page/EditorContext';
import type { AiRequest } from './AiReviewPanel';
import { AiReview } from './aiReview';
import { OpenReview } from './OpenReview';

/** Older settings hold the model as a record. */
function modelIdOf(model: unknown): string | undefined {
  // A record counts by its `value`, else its `id`. Blank text becomes `undefined`, so that no
  // model is named.
  const { value, id } = asRecord(model);
  return String(typeof model === 'string' ? model : (value ?? id ?? '')).trim() || undefined;
}

/** Runs what the slash menu asked for, and shows the answer. */
export function PageAiReview({ request }: { request: AiRequest }) {
  const { editor, page } = useEditor();
  const settings = use(SettingsContext)?.settings;
  const [ai] = useState(() => new AiReview(editor));
  const review = useStore(ai.store);

  // Must stay above the effect that starts: effects run in order, and `start` may read `details`
  // at once.
  useEffect(() => {
    ai.details = () => ({
      pageId: page()?.id,
      title: extractTitle(page()),
      provider: normalizeProvider(settings?.selectedLLM || settings?.provider) || undefined,
      model: modelIdOf(settings?.defaultModel || settings?.model),
    });
  }, [ai, page, settings]);
  useEffect(() => {
    // A new request or unmounting closes the old review, which also cancels its reply.
    ai.start(request.operation, request.blockId);
    return () => ai.close();
  }, [ai, request]);

  // Another target block mounts a new panel.
  return review && <OpenReview key={review.targetBlockId} ai={ai} review={review} />;
}
