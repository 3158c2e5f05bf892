/*
 * Draws the floating panel for one AI review: its state, the result or error, a field for the
 * instruction, and the buttons. The review arrives as a prop; typing and pressing go out through
 * `ai`, whose store then delivers the next review. The status decides which parts are shown, which
 * buttons work and where the focus goes.
 */
import { Sparkles, X } from 'lucide-react';
import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef } from 'react';
import { OPEN_AI_SETTINGS } from '../../ai';
import { Button, containPresses, cx, FloatingPanel, Spinner, Textarea } from '../../kit';
import { getIndent } from '../../shared/blocks/blocks';
import { AI_OPERATION_LABELS } from '../../shared/pageAiOperations';
import type { AiReview, Review } from './aiReview';
import styles from './OpenReview.module.css';
import { getAiReviewBlockLabel } from './pageAiOperations';

/**
 * Ends only the propagation. The browser's default still happens, so pasting into the panel's own
 * field works.
 */
const stop = (event: SyntheticEvent) => event.stopPropagation();
/** React passes a portal's events on to the page, where they would select, add or paste blocks. */
const CONTAINED = { ...containPresses, onPointerUp: stop, onMouseUp: stop, onPaste: stop };
const PLACEMENT = { enough: 320, maxHeight: 520, minHeight: 320 };

/**
 * Both fields edit the same `prompt`. They differ in what they ask for: a first instruction, or a
 * change to a result that is there or has failed.
 */
const FIELDS = {
  ask: { id: 'talvodocs-ai-instruction', label: 'Ask AI instruction', placeholder: 'Ask AI about this page...' },
  refine: {
    id: 'talvodocs-ai-refine-instruction',
    label: 'Refine instruction',
    placeholder: 'Tell AI what to change...',
  },
};

/**
 * Checking the status first also narrows the type: the message exists only on an error, the blocks
 * only when ready. A missing key adds a button to the settings, since asking again would not help.
 */
function Result({ review }: { review: Review }) {
  if (review.status === 'error') {
    return (
      <>
        <p className={styles.error}>{review.errorMessage}</p>
        {review.isKeyMissing && (
          <Button variant="outline" size="sm" className={styles.settings} onClick={OPEN_AI_SETTINGS.onClick}>
            {OPEN_AI_SETTINGS.label}
          </Button>
        )}
      </>
    );
  }
  if (review.status === 'loading') {
    return (
      <p className={styles.loading}>
        <Spinner size="sm" />
        Generating
      </p>
    );
  }
  if (review.status !== 'ready') return null;
  // The blocks are drawn as a flat list, with nesting shown by the margin alone: an indent of 2
  // gives 3em.
  return review.blocks.map((block) => (
    <p
      key={block.id}
      data-type={block.type}
      data-checked={block.properties?.checked === true}
      style={{ marginLeft: `${getIndent(block) * 1.5}em` }}
    >
      {getAiReviewBlockLabel(block)}
    </p>
  ));
}

/**
 * While loading there is no textarea, so the panel itself is the target. `preventScroll` keeps the
 * page from jumping when the focus moves.
 */
const focusField = (element: HTMLElement) =>
  (element.querySelector('textarea') ?? element).focus({ preventScroll: true });

/** What the AI proposes for a place in the page, and what was asked of it. */
export function OpenReview({ ai, review }: { ai: AiReview; review: Review }) {
  const { status, operation, prompt, targetBlockId } = review;
  const panel = useRef<HTMLDivElement>(null);
  const isPrompting = status === 'prompting';
  const field = isPrompting ? FIELDS.ask : FIELDS.refine;
  // Operations other than `ask_ai` can do without an instruction, so after an error they may run
  // again with an empty field.
  const mayRepeat = status === 'error' && operation !== 'ask_ai';
  // Once a result is ready, an instruction is needed for any operation: a failed `summarize_page`
  // can be repeated with an empty field, a finished one cannot.
  const canRun = status !== 'loading' && (mayRepeat || prompt.trim() !== '');

  // Each state has its own field, and the focus follows, unless the user has gone on writing in the page meanwhile.
  useEffect(() => {
    const element = panel.current;
    // Prompting and loading follow from something the user did, so they take the focus at once. A
    // reply comes at any time and takes it only if it is still inside the panel.
    const hasResult = status === 'ready' || status === 'error';
    if (element && (!hasResult || element.contains(document.activeElement))) focusField(element);
  }, [status]);

  const onKeyDown = (event: KeyboardEvent) => {
    // Comes before every return below, so that no key pressed in the panel reaches the page's
    // handlers.
    event.stopPropagation();
    if (event.key === 'Escape') ai.discard();
    // Enter on a button must keep its default, which presses the button, and Shift+Enter must
    // still break the line.
    if (event.key !== 'Enter' || event.shiftKey || !(event.target instanceof HTMLTextAreaElement)) return;
    // Stands before the check of `canRun`: Enter with an empty instruction does nothing, rather
    // than adding a line.
    event.preventDefault();
    if (canRun) void ai.run();
  };

  // `null` lets the header fall back to the label of the operation.
  const subtitles = { loading: 'Generating', error: 'Could not generate', prompting: null, ready: null };
  // The block id goes into a selector, and escaping keeps quotes or backslashes in it from
  // breaking that. Replace and Insert below keep their places while loading and after an error,
  // but are disabled, as only a ready review has blocks to apply.
  return (
    <FloatingPanel
      {...CONTAINED}
      ref={panel}
      anchor={() => document.querySelector(`[data-block-id="${CSS.escape(targetBlockId)}"]`)}
      placement={PLACEMENT}
      className={cx('talvodocs-ai-review', styles.panel)}
      label="TalvoDocs AI review"
      onPlaced={focusField}
      onKeyDown={onKeyDown}
    >
      <header className={styles.header}>
        <Sparkles aria-hidden />
        <h2>TalvoDocs AI</h2>
        <span role="status">{subtitles[status] ?? AI_OPERATION_LABELS[operation]}</span>
        <Button variant="ghost" size="icon" aria-label="Discard AI result" onClick={() => ai.discard()}>
          <X aria-hidden />
        </Button>
      </header>
      {!isPrompting && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll it
        <section className={styles.result} aria-label="AI result" tabIndex={0}>
          <Result review={review} />
        </section>
      )}
      {status !== 'loading' && (
        <div className={styles.instruction}>
          <label htmlFor={field.id}>{field.label}</label>
          <Textarea
            id={field.id}
            rows={isPrompting ? 3 : 1}
            placeholder={field.placeholder}
            value={prompt}
            onChange={({ target }) => ai.setPrompt(target.value)}
          />
        </div>
      )}
      <footer className={styles.actions}>
        <Button variant="ghost" size="sm" onClick={() => ai.discard()}>
          Discard
        </Button>
        <Button variant={isPrompting ? 'default' : 'outline'} size="sm" disabled={!canRun} onClick={() => ai.run()}>
          {isPrompting ? 'Generate' : 'Regenerate'}
        </Button>
        {!isPrompting && (
          <>
            <Button variant="outline" size="sm" disabled={status !== 'ready'} onClick={() => ai.apply('replace')}>
              Replace
            </Button>
            <Button size="sm" disabled={status !== 'ready'} onClick={() => ai.apply('insert_below')}>
              Insert below
            </Button>
          </>
        )}
      </footer>
    </FloatingPanel>
  );
}
