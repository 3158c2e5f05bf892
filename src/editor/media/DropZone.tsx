import { type ReactNode, useState } from 'react';
import { useLeavingKeys } from '../text/useFieldKeys';
import styles from './media.module.css';

interface DropZoneProps {
  onFile: (file: File | undefined) => void;
  error: string | null;
  children: ReactNode;
}

/** The empty state of a media block. It takes the first file dropped on it, and keeps the drop from the page. */
export function DropZone({ onFile, error, children }: DropZoneProps) {
  const [isOver, setOver] = useState(false);
  const leave = useLeavingKeys();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same by keyboard
    <div
      className={styles.empty}
      data-drop-zone={isOver ? 'over' : ''}
      onKeyDown={leave}
      onDragOver={(event) => {
        event.preventDefault();
        setOver(true);
      }}
      onDragLeave={() => setOver(false)}
      onDrop={(event) => {
        event.preventDefault();
        event.stopPropagation();
        setOver(false);
        onFile(event.dataTransfer.files[0]);
      }}
    >
      {children}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </div>
  );
}
