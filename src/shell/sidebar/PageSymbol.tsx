import { Database, Mic } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useSignedUrl } from '../../data/blocks/useMediaAddress';
import { asRecord } from '../../shared/json';
import type { PageRecord } from '../../shared/records';
import styles from './PageSymbol.module.css';
import { pageIcon } from './rowIcons';

const TYPE_ICONS: Readonly<Record<string, ReactElement>> = { database: <Database />, transcription: <Mic /> };

function readIcon(icon: unknown): { emoji?: string; picture?: string } {
  if (typeof icon === 'string') return /^(https?:|\/)/.test(icon) ? { picture: icon } : { emoji: icon };
  const { url, emoji } = asRecord(icon);
  if (typeof url === 'string' && url) return { picture: url };
  return typeof emoji === 'string' ? { emoji } : {};
}

function Picture({ address, fallback }: { address: string; fallback: ReactElement }) {
  const url = useSignedUrl(address);
  const [failedUrl, setFailedUrl] = useState<string | null>(null);
  if (!url) return null;
  return url === failedUrl ? fallback : <img src={url} alt="" onError={() => setFailedUrl(url)} />;
}

/** A page's own icon, else the symbol of its type. */
export function PageSymbol({ page }: { page: Pick<PageRecord, 'icon' | 'type'> | null }) {
  const { emoji, picture } = readIcon(page?.icon);
  const typeIcon = TYPE_ICONS[page?.type ?? ''] ?? pageIcon;
  return (
    <span className={styles.symbol} aria-hidden>
      {picture ? <Picture address={picture} fallback={typeIcon} /> : emoji || typeIcon}
    </span>
  );
}
