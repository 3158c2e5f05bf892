import { useMediaAddress } from '../../../data/blocks/useMediaAddress';
import { getPageIconDisplay } from '../../engine/layouts/cards';
import styles from './cards.module.css';

/** The small icon of a row or a view: an emoji or an image. */
export function PageIcon({ icon }: { icon: unknown }) {
  const display = getPageIconDisplay(icon);
  const image = useMediaAddress(display?.type === 'image' ? display.value : null);
  if (!display) return null;
  return (
    <span className={styles.icon} aria-hidden>
      {display.type === 'emoji' && display.value}
      {image?.state === 'ready' && <img src={image.address} alt="" referrerPolicy="no-referrer" />}
    </span>
  );
}
