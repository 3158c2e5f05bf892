import { type ReactNode, useEffect, useRef, useState } from 'react';
import styles from './LazyRows.module.css';

/** Rows are rendered in blocks, and only the blocks near the viewport. */
const BLOCK_SIZE = 10;
/** Enough for the visible part of a section in most windows; the rest follows in the next frame. */
const FIRST_BLOCKS = { from: 0, to: 2 };

/** The blocks that intersect the scroll container, and one more at each end. */
function blocksInSight(box: Element, scroller: Element, rowCount: number): typeof FIRST_BLOCKS {
  const { top, height } = box.getBoundingClientRect();
  const sight = scroller.getBoundingClientRect();
  const blockHeight = (height / rowCount) * BLOCK_SIZE;
  const from = Math.max(0, Math.floor((sight.top - top) / blockHeight) - 1);
  return { from, to: Math.max(from, Math.ceil((sight.bottom - top) / blockHeight) + 1) };
}

interface LazyRowsProps<Row> {
  rows: readonly Row[];
  /** A row that stays mounted at any scroll position: the focused or the dragged one. */
  needed?: (row: Row) => boolean;
  /** Renders a row: a list item, `--row-height` high. */
  children: (row: Row) => ReactNode;
}

/**
 * A virtual list of equally high rows inside a scroll container marked `data-scrolls`. Tables, whose rows may differ,
 * use `@tanstack/react-virtual`, which would add 11 kB to what each window loads for its sidebar.
 */
export function LazyRows<Row>({ rows, needed, children }: LazyRowsProps<Row>) {
  const box = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState(FIRST_BLOCKS);
  const rowCount = rows.length;

  useEffect(() => {
    const scroller = box.current?.closest('[data-scrolls]');
    if (!box.current || !scroller?.firstElementChild || rowCount <= FIRST_BLOCKS.to * BLOCK_SIZE) {
      setShown(FIRST_BLOCKS);
      return;
    }
    const update = () => {
      const seen = box.current ? blocksInSight(box.current, scroller, rowCount) : FIRST_BLOCKS;
      setShown((before) => (before.from === seen.from && before.to === seen.to ? before : seen));
    };
    // Content above the rows can grow and push them down.
    const resizes = new ResizeObserver(update);
    resizes.observe(scroller);
    resizes.observe(scroller.firstElementChild);
    scroller.addEventListener('scroll', update, { passive: true });
    return () => {
      resizes.disconnect();
      scroller.removeEventListener('scroll', update);
    };
  }, [rowCount]);

  const neededBlock = needed ? Math.floor(rows.findIndex(needed) / BLOCK_SIZE) : -1;
  const blocks: ReactNode[] = [];
  for (let block = 0; block * BLOCK_SIZE < rowCount; block += 1) {
    if ((block < shown.from || block >= shown.to) && block !== neededBlock) continue;
    const first = block * BLOCK_SIZE;
    blocks.push(
      <ul key={block} className={styles.block} style={{ top: `calc(${first} * var(--row-height))` }}>
        {rows.slice(first, first + BLOCK_SIZE).map(children)}
      </ul>,
    );
  }
  return (
    <div ref={box} className={styles.rows} style={{ height: `calc(${rowCount} * var(--row-height))` }}>
      {blocks}
    </div>
  );
}
