/*
 * Wraps the page sections and puts off loading the drag code until a pointer or the focus enters
 * them. Until that code runs, the wrapper notes the latest press, release or grip key in a ref,
 * which PageDragging reads once mounted to start a drag that would otherwise be lost.
 */
import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useRef, useState } from 'react';
import { AppPart, createPart } from '../../core/app/AppPart';
import styles from './PageDragArea.module.css';

const pageDragging = createPart(async () => (await import('./PageDragging')).PageDragging);

/** Lets pages be dragged to another place among `children`. The code for that loads when somebody comes near. */
export function PageDragArea({ children }: { children: ReactNode }) {
  const [area, setArea] = useState<HTMLElement | null>(null);
  // A ref, so noting an event renders nothing. A release overwrites the press before it, so a
  // finished tap is not replayed as a drag.
  const lastEvent = useRef<Event | null>(null);
  const remember = ({ nativeEvent }: SyntheticEvent) => {
    lastEvent.current = nativeEvent;
  };
  const approach = ({ currentTarget }: SyntheticEvent<HTMLElement>) => setArea(currentTarget);
  // Other keys, and keys outside a grip, leave the remembered event alone.
  const rememberGrab = (event: KeyboardEvent) => {
    const isOnGrip = event.target instanceof Element && event.target.matches('[data-grip]');
    if (isOnGrip && [' ', 'Enter'].includes(event.key)) remember(event);
  };
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the grips inside are what people use */}
      <div
        className={styles.area}
        data-scrolls
        onPointerOver={approach}
        onFocus={approach}
        onKeyDown={rememberGrab}
        onPointerDown={remember}
        onPointerUp={remember}
        onPointerCancel={remember}
      >
        {children}
      </div>
      {area && <AppPart part={pageDragging} props={{ area, lastEvent }} />}
    </>
  );
}
