import { Spinner } from '../../kit/Spinner';
import styles from './AppScreens.module.css';

/** Fills the window while the session or a part of the application is on its way. */
export function WaitingScreen({ title, text }: { title: string; text: string }) {
  return (
    <div className={styles.screen} role="status" aria-live="polite">
      <Spinner size="lg" className={styles.spinner} />
      <strong className={styles.title}>{title}</strong>
      <span className={styles.text}>{text}</span>
    </div>
  );
}
