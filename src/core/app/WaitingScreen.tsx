import { StatePanel } from '../../kit/States';
import styles from './AppScreens.module.css';

/** Fills the window while the session or a part of the application is on its way. */
export function WaitingScreen(texts: { title?: string; text: string }) {
  return (
    <div className={styles.screen}>
      <StatePanel state="loading" {...texts} />
    </div>
  );
}
