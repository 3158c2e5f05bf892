import { memo, startTransition, useEffect, useMemo, useRef, useState } from 'react';
import { useIsPrinting } from '../../kit/useIsPrinting';
import { findTopBlock } from '../../shared/blocks/blockTree';
import { BlockRow } from '../blocks/BlockRow';
import { type BlockChunk, CHUNK_SIZE, chunkBlocks } from '../model/blockChunks';
import { followAddress, linkedBlockId } from '../text/leadTo';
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

  useEffect(() => followAddress(document.getElementById(`block-${store.get().blocks[0]?.id}`)), [store]);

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
