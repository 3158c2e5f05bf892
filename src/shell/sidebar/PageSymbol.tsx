import { Database, FileText, type LucideIcon, Mic } from 'lucide-react';
import { asRecord } from '../../data/jsonRecord';
import type { PageRecord } from '../../data/records';
import styles from './PageSymbol.module.css';

const TYPE_SYMBOLS: Readonly<Record<string, LucideIcon>> = { database: Database, transcription: Mic };

function readIcon(icon: unknown): { emoji?: string; picture?: string } {
  if (typeof icon === 'string') return /^(https?:|\/)/.test(icon) ? { picture: icon } : { emoji: icon };
  const { url, emoji } = asRecord(icon);
  if (typeof url === 'string' && url) return { picture: url };
  return typeof emoji === 'string' ? { emoji } : {};
}

/** A page's own icon, else the symbol of its type. */
export function PageSymbol({ page }: { page: Pick<PageRecord, 'icon' | 'type'> | null }) {
  const { emoji, picture } = readIcon(page?.icon);
  const Icon = TYPE_SYMBOLS[page?.type ?? ''] ?? FileText;
  return (
    <span className={styles.symbol} aria-hidden>
      {picture ? <img src={picture} alt="" /> : emoji || <Icon />}
    </span>
  );
}
