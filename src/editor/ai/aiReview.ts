/*
 * Holds one AI request and its answer as a state that a panel can show, and writes the answer into
 * the page on demand. A review goes from prompting to loading, then to ready or error, and may be
 * run again from there. Each of these steps replaces the abort controller, so a reply can tell by
 * its own signal whether it is still wanted. The target block is looked up anew before asking and
 * before applying, since the page can change in between.
 */
import { createStore } from 'zustand/vanilla';
import { ApiError } from '../../core/backend/apiRequest';
import { sameBlock } from '../../shared/blocks/blockIdentity';
import { getNestedBlocks } from '../../shared/blocks/blocks';
import { editSiblings, findBlockPlace } from '../../shared/blocks/blockTree';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import { caretAt } from '../../shared/blocks/textSelection';
import { errorText } from '../../shared/errorText';
import type { PageAiOperation } from '../../shared/pageAiOperations';
import type { EditorBlock } from '../../shared/records';
import { sanitizePastedBlock } from '../model/pasteBlocks';
import type { PageEditor } from '../page/pageEditor';
import {
  buildAiFocusContext,
  extractAiResultBlocks,
  findPassage,
  hasCounterparts,
  type PageAiOperationRequest,
  replacePassage,
  requestPageAiOperation,
} from './pageAiOperations';

/**
 * `passage` is set only for `improve_writing`. It keeps the blocks as they were sent, to be
 * compared with the page before they are replaced.
 */
export type Review = { operation: PageAiOperation; targetBlockId: string; prompt: string } & (
  | { status: 'prompting' | 'loading' }
  | { status: 'ready'; blocks: EditorBlock[]; passage?: EditorBlock[] }
  | { status: 'error'; errorMessage: string; isKeyMissing: boolean }
);

/** What a request needs from around the editor. */
export type RequestDetails = Pick<PageAiOperationRequest, 'pageId' | 'provider' | 'model'> & { title: string };

/** The AI's proposal for one open page. Nothing enters the page until the user applies it. */
export class AiReview {
  /**
   * `null` means that nothing is open.
   */
  readonly store = createStore<Review | null>(() => null);
  /** Set by its panel, which has the user's settings. */
  details: () => RequestDetails = () => ({ pageId: undefined, provider: undefined, model: undefined, title: '' });
  #request = new AbortController();

  constructor(private readonly editor: PageEditor) {}

  /** Showing anything else cancels the request, so a late reply never brings a panel back. */
  #show(review: Review | null): AbortSignal {
    this.#request.abort();
    this.#request = new AbortController();
    // `true` replaces the state instead of merging, or the blocks or error of the former status
    // would linger.
    this.store.setState(review, true);
    return this.#request.signal;
  }

  /** The user can delete the block while the panel is open. */
  #findTarget({ targetBlockId }: Review) {
    const place = findBlockPlace(this.editor.blocks, targetBlockId);
    if (!place) this.editor.notify('error', 'The block that this result belongs to is no longer in the page.');
    return place;
  }

  /**
   * `ask_ai` waits for the user's words; the other operations run at once with an empty prompt.
   */
  start(operation: PageAiOperation, targetBlockId: string): void {
    this.#show({ operation, targetBlockId, prompt: '', status: 'prompting' });
    if (operation !== 'ask_ai') void this.run();
  }

  setPrompt(prompt: string): void {
    // Bypasses `#show`, because typing must not cancel anything. The status and its blocks stay,
    // so a result remains visible while the user refines the instruction.
    this.store.setState((review) => review && { ...review, prompt }, true);
  }

  async run(): Promise<void> {
    const review = this.store.getState();
    const place = review && this.#findTarget(review);
    if (!place) return;
    const { operation, targetBlockId } = review;
    // Picks only the common fields, so nothing of an earlier result or error is carried into the
    // new run.
    const asked = { operation, targetBlockId, prompt: review.prompt.trim() };
    // Taken before the request is awaited: this signal belongs to this run alone, and whatever is
    // shown next aborts it.
    const signal = this.#show({ ...asked, status: 'loading' });
    const { title, ...details } = this.details();
    const passage = operation === 'improve_writing' ? findPassage(place.siblings, targetBlockId) : undefined;
    const context = {
      title,
      blocks: this.editor.blocks,
      focus: buildAiFocusContext(this.editor.blocks, targetBlockId),
      passage,
    };
    try {
      // Thrown inside the `try`, so that it ends in the same error state as a failed request.
      // Other operations have no passage and go on.
      if (passage?.length === 0) throw new Error('There is no text beside this line to improve.');
      const request = { operation, ...details, prompt: asked.prompt || undefined, context };
      const blocks = extractAiResultBlocks(await requestPageAiOperation(request, signal));
      if (blocks.length === 0) throw new Error('TalvoDocs AI did not return any blocks to insert.');
      if (!signal.aborted) this.#show({ ...asked, status: 'ready', blocks, passage });
    } catch (error) {
      // The panel already shows something newer or is closed, so a cancelled run reports nothing,
      // not even a failure.
      if (signal.aborted) return;
      const errorMessage = errorText(error, 'TalvoDocs AI request failed');
      const isKeyMissing = error instanceof ApiError && error.code === 'missing_credential';
      this.#show({ ...asked, status: 'error', errorMessage, isKeyMissing });
      this.editor.notify('error', errorMessage);
    }
  }

  /** One change of the page, and so one step to undo. */
  apply(mode: 'replace' | 'insert_below'): void {
    const { editor } = this;
    const review = this.store.getState();
    // The right to edit is checked at the moment of applying. If it is missing, the review stays
    // open.
    if (review?.status !== 'ready' || !editor.mayEdit()) return;
    const place = this.#findTarget(review);
    if (!place) return;
    const blocks = review.blocks.map((block) => sanitizePastedBlock(block));
    const [first] = blocks;
    if (!first) return;
    const { passage } = review;
    const isPassage = mode === 'replace' && passage !== undefined;
    // Each block that was sent is compared with the sibling that has its id now. A difference
    // stops the replacement, since it would overwrite what was written after asking, and the
    // review stays open for the other choice.
    if (
      isPassage &&
      !passage.every((block) =>
        sameBlock(
          block,
          place.siblings.find(({ id }) => id === block.id),
        ),
      )
    ) {
      editor.notify('error', 'The text has changed meanwhile. Insert the result below, or ask again.');
      return;
    }
    // When a passage is replaced, the block from which the AI was asked goes too if it holds no
    // text.
    const isAskingLine = (block: EditorBlock) => block.id === place.block.id && getBlockPlainText(block) === '';
    // For siblings a, t, b with target t and result x, y, replacing gives a, x, y, b, and
    // inserting gives a, t, x, y, b. Blocks nested in a replaced target are kept, after the
    // result.
    const placed = mode === 'replace' ? [...blocks, ...getNestedBlocks(place.block)] : [place.block, ...blocks];
    const next = editSiblings(editor.blocks, place.block.id, (siblings) =>
      isPassage
        ? replacePassage(siblings, passage, blocks).filter((block) => !isAskingLine(block))
        : siblings.flatMap((block) => (block.id === place.block.id ? placed : block)),
    );
    const caretId = (isPassage && hasCounterparts(passage, blocks) && passage[0]?.id) || first.id;
    // The change comes first, as the block to focus may exist only after it.
    editor.change(next, { selectionAfter: caretAt(caretId, 0) });
    this.close();
    editor.focusBlock(caretId);
  }

  close(): void {
    // Also cancels a request that is still running.
    this.#show(null);
  }

  /** Closes, and puts the caret back where the menu was opened. */
  discard(): void {
    // Read before closing, which clears the store. The block may be gone by then, hence the check
    // before focusing.
    const review = this.store.getState();
    this.close();
    if (review && this.editor.hasBlock(review.targetBlockId)) this.editor.focusBlock(review.targetBlockId, 'end');
  }
}
