import {
  type FocusEvent,
  type ReactNode,
  Suspense,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { TEXT_FIELD } from './hand/keyOwner';
import { isTouchFirst } from './hand/keys';
import { catchTyping, isCatchingTyping, leaveTyping, takeKeysFor, typeAgain } from './hand/typedAhead';
import { useOutsidePress } from './hand/useOutsidePress';
import styles from './OverlayPart.module.css';
import { StatePanel } from './States';

/** Most parts load sooner, and a second click of the same hand must not call them off. */
const CARD_AFTER_MS = 300;

/** As a popover it closes with Escape, with a press beside it, and when the next one opens: only the last one waits. */
function WaitingCard({ onWait, onCancel }: { onWait: () => void; onCancel?: () => void }) {
  const card = useRef<HTMLDivElement>(null);
  const cancel = useEffectEvent(() => onCancel?.());
  const begin = useEffectEvent(onWait);
  useLayoutEffect(() => begin(), []);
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
  // The browser closes it.
  const surface = useOutsidePress(() => card.current?.checkVisibility?.() ?? false);
  return (
    <div ref={card} {...surface} popover="auto" onToggle={({ newState }) => newState === 'closed' && onCancel?.()}>
      <StatePanel state="loading" />
    </div>
  );
}

interface OverlayPartProps {
  children: ReactNode;
  /** Closes what a person no longer waits for. Without it, only the card goes. */
  onCancel?: () => void;
}

/**
 * Holds a menu or dialog that loads on first use. Where that takes long or fails, a card over the page says so. What is
 * typed until the part takes the focus is typed into its field then.
 */
export function OverlayPart({ children, onCancel }: OverlayPartProps) {
  const [place] = useState(() => Symbol('part'));
  const keys = useRef('');
  useEffect(() => () => leaveTyping(place), [place]);

  const waitWithTyping = () => {
    // Nobody asked for a part that cannot be called off, and a text may be written meanwhile.
    if (!onCancel || isCatchingTyping()) return;
    // On a phone, only who writes has a keyboard.
    if (isTouchFirst() && !document.activeElement?.matches(TEXT_FIELD)) return;
    catchTyping(place, { label: 'Text for what is loading', longestWaitMs: Number.POSITIVE_INFINITY });
  };
  const forgetTyping = () => {
    leaveTyping(place);
    keys.current = '';
  };
  const handOver = ({ target }: FocusEvent) => {
    keys.current = takeKeysFor(place) || keys.current;
    // Its field may come later, after an answer.
    if (keys.current === '' || !target.matches(TEXT_FIELD)) return;
    void typeAgain(keys.current);
    keys.current = '';
  };
  return (
    <span className={styles.part} onFocusCapture={handOver} onPointerDownCapture={forgetTyping}>
      <Suspense fallback={<WaitingCard onWait={waitWithTyping} onCancel={onCancel} />}>{children}</Suspense>
    </span>
  );
}
