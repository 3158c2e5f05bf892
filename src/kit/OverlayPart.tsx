import { type ReactNode, Suspense, useEffect, useEffectEvent, useRef } from 'react';
import styles from './OverlayPart.module.css';
import { StatePanel } from './States';

/** Most parts load sooner, and a second click of the same hand must not call them off. */
const CARD_AFTER_MS = 300;

/** As a popover it closes with Escape, with a press beside it, and when the next one opens: only the last one waits. */
function WaitingCard({ onCancel }: { onCancel?: () => void }) {
  const card = useRef<HTMLDivElement>(null);
  const cancel = useEffectEvent(() => onCancel?.());
  useEffect(() => {
    const timer = setTimeout(() => card.current?.showPopover?.(), CARD_AFTER_MS);
    const keepEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      // The browser closes the card all the same; a dialog or a text below it keeps the focus.
      event.stopPropagation();
      if (!card.current?.checkVisibility?.()) cancel();
    };
    window.addEventListener('keydown', keepEscape, true);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('keydown', keepEscape, true);
    };
  }, []);
  return (
    <div ref={card} popover="auto" onToggle={({ newState }) => newState === 'closed' && onCancel?.()}>
      <StatePanel state="loading" />
    </div>
  );
}

interface OverlayPartProps {
  children: ReactNode;
  /** Closes what a person no longer waits for. Without it, only the card goes. */
  onCancel?: () => void;
}

/** Holds a menu or dialog that loads on first use. Where that takes long or fails, a card over the page says so. */
export function OverlayPart({ children, onCancel }: OverlayPartProps) {
  return (
    <span className={styles.part}>
      <Suspense fallback={<WaitingCard onCancel={onCancel} />}>{children}</Suspense>
    </span>
  );
}
