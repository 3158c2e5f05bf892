/*
 * Turns the cover stored with a page into the style of one div: a background color, or a signed
 * picture address with its position and zoom. A missing value or another type of cover renders
 * nothing.
 */
import { toSafeHttpUrl } from '../../core/links/safeUrl';
import { useSignedUrl } from '../../data/blocks/useMediaAddress';
import { asRecord } from '../../shared/json';
import type { PageRecord } from '../../shared/records';
import styles from './PageCover.module.css';

/**
 * Only real numbers count: 0 gives "0%", while the string "30" with a fallback of 50 gives "50%".
 */
const percent = (value: unknown, fallback: number) => `${typeof value === 'number' ? value : fallback}%`;

/** The color or picture across the top of a page that has one. */
export function PageCover({ page }: { page: PageRecord }) {
  const { type, value, position_x, position_y, zoom } = asRecord(asRecord(page.metadata).cover ?? page.cover);
  const text = typeof value === 'string' ? value.trim() : '';
  // Called before the early return, as hooks must run on every render; a color passes an empty
  // address.
  const url = useSignedUrl(type === 'image' ? toSafeHttpUrl(text) : '');
  if (!text || (type !== 'color' && type !== 'image')) return null;
  const look =
    type === 'color'
      ? { backgroundColor: text }
      : {
          backgroundImage: url ? `url(${JSON.stringify(url)})` : undefined,
          backgroundPosition: `${percent(position_x, 50)} ${percent(position_y, 50)}`,
          backgroundSize: zoom === undefined || zoom === 100 ? 'cover' : percent(zoom, 100),
        };
  return <div className={styles.cover} style={look} />;
}
