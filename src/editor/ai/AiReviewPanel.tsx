import { Suspense, use, useEffect } from 'react';
import { useStore } from 'zustand';
import { normalizeProvider } from '../../ai';
import { SettingsContext } from '../../core/settings/SettingsProvider';
import { lazyComponent } from '../../kit/lazyComponent';
import { asRecord } from '../../shared/json';
import { extractTitle } from '../../shared/titles';
import { useEditor } from '../page/EditorContext';
import { aiReviewOf } from './aiReview';

const OpenReview = lazyComponent(async () => ({ default: (await import('./OpenReview')).OpenReview }));

/** Older settings hold the model as a record. */
function modelIdOf(model: unknown): string | undefined {
  const { value, id } = asRecord(model);
  return String(typeof model === 'string' ? model : (value ?? id ?? '')).trim() || undefined;
}

export function AiReviewPanel() {
  const { editor, page } = useEditor();
  const settings = use(SettingsContext)?.settings;
  const ai = aiReviewOf(editor);
  const review = useStore(ai.store);

  useEffect(() => {
    ai.details = () => ({
      pageId: page()?.id,
      title: extractTitle(page()),
      provider: normalizeProvider(settings?.selectedLLM || settings?.provider) || undefined,
      model: modelIdOf(settings?.defaultModel || settings?.model),
    });
  }, [ai, page, settings]);
  useEffect(() => () => ai.close(), [ai]);

  return (
    review && (
      <Suspense>
        <OpenReview key={review.targetBlockId} ai={ai} review={review} />
      </Suspense>
    )
  );
}
