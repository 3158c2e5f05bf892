import type { ReactNode } from 'react';
import { cx } from '../../kit/cx';
import { handOverFocus } from '../../kit/hand/focusHandover';
import styles from './SignInFrame.module.css';

export const APP_LOGO_SRC = '/logo192.png';

interface SignInFrameProps {
  heading: string;
  children: ReactNode;
  /** Read out when it changes: for screens that only tell how far things are. */
  isStatus?: boolean;
  /** Keeps the page empty for a moment: what it will say is usually known before anyone could read this. */
  isPending?: boolean;
}

/** The quiet page around everything that is shown before the workspace opens. */
export function SignInFrame({ heading, children, isStatus = false, isPending = false }: SignInFrameProps) {
  return (
    <main ref={handOverFocus} className={styles.page}>
      <div
        className={cx(styles.card, isPending && styles.pending)}
        role={isStatus ? 'status' : undefined}
        aria-live={isStatus ? 'polite' : undefined}
      >
        <img className={styles.logo} src={APP_LOGO_SRC} alt="TalvoMindra Logo" width={48} height={48} />
        <h1 className={styles.heading}>{heading}</h1>
        {children}
      </div>
    </main>
  );
}
