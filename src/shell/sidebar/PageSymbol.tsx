/*
 * Picks the picture that stands for a page.
 */
import { Database, Mic } from 'lucide-react';
import type { ReactElement } from 'react';
import { PageIcon } from '../../comments/PageIcon';
import type { PageRecord } from '../../shared/records';
import { pageIcon } from './rowIcons';

/**
 * Types without an entry here, and a null page, fall through to the general `pageIcon`. An icon of
 * the page's own goes before both.
 */
const TYPE_ICONS: Readonly<Record<string, ReactElement>> = { database: <Database />, transcription: <Mic /> };

/** A page's own icon, else the symbol of its type. */
export function PageSymbol({ page }: { page: Pick<PageRecord, 'icon' | 'type'> | null }) {
  return <PageIcon icon={page?.icon} size="tree" fallback={TYPE_ICONS[page?.type ?? ''] ?? pageIcon} />;
}
