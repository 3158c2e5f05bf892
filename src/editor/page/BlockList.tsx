import { memo, startTransition, useEffect, useMemo, useRef, useState } from 'react';
import { useIsPrinting } from '../../kit/useIsPrinting';
import { findTopBlock } from '../../shared/blocks/blockTree';
import { BlockRow } from '../blocks/BlockRow';
import { type BlockChunk, CHUNK_SIZE, chunkBlocks } from '../model/blockChunks';
import { findHeadingAnchorElement, pageAround } from '../model/headingAnchors';
import { useEditor, useEditorState } from './EditorContext';

/** What a first screen holds at most; the rest follows in the pauses after it. */
const FIRST_CHUNKS = 1;
const CHUNKS_PER_PAUSE = 5;
/** The height of a block that was never drawn. */
const ASSUMED_HEIGHT = 34;

const whenIdle: (work: () => void) => () => void =
  typeof requestIdleCallback === 'function'
    ? (work) => {
        const handle = requestIdleCallback(work, { timeout: 200 });
        return () => cancelIdleCallback(handle);
      }
    : (work) => {
        const handle = setTimeout(work, 16);
        return () => clearTimeout(handle);
      };

/** The block that the address leads to. */
function linkedBlockId(): string | null {
  return /^#block-(.+)$/.exec(window.location.hash)?.[1] ?? null;
}

/** The page's own blocks. Nothing is left out of the document: search, links and anchors reach every block. */
export function BlockList() {
  const { store } = useEditor().editor;
  const ids = useEditorState('order', store.order);

  const previous = useRef<BlockChunk[]>([]);
  const nextKey = useRef(0);
  const chunks = useMemo(() => {
    previous.current = chunkBlocks(previous.current, ids, () => String(nextKey.current++));
    return previous.current;
  }, [ids]);

  const [drawn, setDrawn] = useState(FIRST_CHUNKS);
  const isComplete = drawn === Number.POSITIVE_INFINITY;
  const isLastStep = drawn >= chunks.length;
  useEffect(() => {
    if (isComplete) return;
    // Once everything was drawn, whatever is added is drawn at once.
    if (isLastStep) setDrawn(Number.POSITIVE_INFINITY);
    else return whenIdle(() => startTransition(() => setDrawn(drawn + CHUNKS_PER_PAUSE)));
  }, [drawn, isComplete, isLastStep]);

  // A block that is to be edited or shown is drawn at once.
  useEffect(() => {
    if (isComplete) return;
    const drawUpTo = (blockId: string | null) => {
      const top = blockId === null ? null : findTopBlock(store.get().blocks, blockId);
      const at = top ? chunks.findIndex((chunk) => chunk.ids.includes(top.id)) : -1;
      if (at >= drawn) setDrawn(at + 1);
    };
    drawUpTo(linkedBlockId());
    // It may be one of the lines that were just pasted.
    drawUpTo(store.get().activeId);
    return store.subscribe('activeId', () => drawUpTo(store.get().activeId));
  }, [store, chunks, drawn, isComplete]);

  // A link to a block or a heading of this page leads there as soon as it is drawn.
  const hasArrived = useRef(window.location.hash.length < 2);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each part that is drawn may hold it
  useEffect(() => {
    if (hasArrived.current) return;
    const { hash } = window.location;
    const page = pageAround(document.getElementById(`block-${chunks[0]?.ids[0]}`));
    const named = document.getElementById(hash.slice(1));
    const target = page.contains(named) ? named : findHeadingAnchorElement({ href: hash }, page);
    if (!target) return;
    hasArrived.current = true;
    target.scrollIntoView({ block: 'center' });
    if (linkedBlockId()) target.classList.add('block-container-linked');
  }, [drawn]);

  const shown = useIsPrinting() ? chunks.length : drawn;
  const missing = chunks.slice(shown).reduce((count, chunk) => count + chunk.ids.length, 0);
  return (
    <>
      {chunks.slice(0, shown).map((chunk) => (
        <Chunk key={chunk.key} ids={chunk.ids} />
      ))}
      {missing > 0 && <div data-undrawn-blocks style={{ height: missing * ASSUMED_HEIGHT }} />}
    </>
  );
}

const Chunk = memo(function Chunk({ ids }: { ids: readonly string[] }) {
  return (
    <div
      className="block-chunk"
      style={
        ids.length >= CHUNK_SIZE / 2 ? { containIntrinsicSize: `auto ${ids.length * ASSUMED_HEIGHT}px` } : undefined
      }
    >
      {ids.map((id) => (
        <BlockRow key={id} id={id} />
      ))}
    </div>
  );
});
