import { type RefObject, useEffect, useRef } from 'react';
import { Floating } from '../../kit/Floating';
import popup from '../../kit/popup.module.css';
import { StateLine } from '../../kit/States';

interface WaitingMenuProps {
  button: RefObject<HTMLElement | null>;
  onLeave: () => void;
}

/** Stands in place of a menu that is still loading. Who writes on or presses elsewhere no longer waits for it. */
export function WaitingMenu({ button, onLeave }: WaitingMenuProps) {
  const latest = useRef(onLeave);
  useEffect(() => {
    latest.current = onLeave;
  });
  useEffect(() => {
    const leave = () => latest.current();
    // The key that opened it is still on its way up through the document.
    document.addEventListener('keydown', leave, true);
    return () => document.removeEventListener('keydown', leave, true);
  }, []);
  return (
    <Floating
      anchor={button}
      className="editor-menu-waiting"
      // Its shadow lies outside.
      style={{ overflowY: 'visible' }}
      opener={button}
      onOutsidePress={onLeave}
    >
      <StateLine state="loading" className={popup.surface}>
        Loading...
      </StateLine>
    </Floating>
  );
}
