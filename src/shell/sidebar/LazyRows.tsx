import { type ReactNode, useEffect, useRef, useState } from 'react';
import styles from './LazyRows.module.css';

const BLOCK_SIZE = 20;

interface BlockProps {
  count: number;
  isNeeded: boolean;
  children: () => ReactNode;
}

/** A stretch of lines that keeps its height, and draws them only near what the list shows. */
function Block({ count, isNeeded, children }: BlockProps) {
  const element = useRef<HTMLUListElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    if (!element.current) return;
    const root = element.current.closest('[data-scrolls]');
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)?.isIntersecting ?? false), {
      root,
      rootMargin: '600px 0px',
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return (
    <ul ref={element} className={styles.block} style={{ height: `calc(${count} * var(--row-height))` }}>
      {(isNear || isNeeded) && children()}
    </ul>
  );
}

interface LazyRowsProps<Row> {
  rows: readonly Row[];
  /** Lines that must be there wherever the list is scrolled to: one with the focus, or one being dragged. */
  needed?: (row: Row) => boolean;
  /** Draws a line: a list item, `--row-height` high. */
  children: (row: Row) => ReactNode;
}

/** Lines of one height inside an element marked `data-scrolls`; only those near the screen exist. */
export function LazyRows<Row>({ rows, needed, children }: LazyRowsProps<Row>) {
  const blocks: ReactNode[] = [];
  for (let start = 0; start < rows.length; start += BLOCK_SIZE) {
    const shown = rows.slice(start, start + BLOCK_SIZE);
    blocks.push(
      <Block key={start} count={shown.length} isNeeded={start === 0 || (needed ? shown.some(needed) : false)}>
        {() => shown.map(children)}
      </Block>,
    );
  }
  return blocks;
}
