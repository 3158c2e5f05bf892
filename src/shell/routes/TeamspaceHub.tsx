/*
 * Shows the name of a teamspace, three counts and a card for each of its listed pages. The list is
 * worked out from the arrangement in the shared page store, and carries the ids and types that the
 * counts and cards need. Each card then looks up its own page by id. The buttons in the header and
 * in the empty list create a page through one function, which names this teamspace as its place.
 */
import { useMemo } from 'react';
import { Link } from 'react-router';
import { useStore } from 'zustand';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { StatePanel } from '../../kit/States';
import { buildPagePath } from '../../shared/pagePaths';
import type { Teamspace } from '../../shared/records';
import lists from '../lists.module.css';
import { createSidebarPage } from '../pages/pageActions';
import { pageStore } from '../pages/pageStore';
import { listSectionPages } from '../pages/pageTree';
import { usePage } from '../pages/usePages';
import { PageSymbol } from '../sidebar/PageSymbol';
import styles from './TeamspaceHub.module.css';

function PageCard({ pageId }: { pageId: string }) {
  const page = usePage(pageId);
  // An id without a page draws no card, but it is still part of the counts, which come from the
  // list.
  if (!page) return null;
  // An unreadable date parses to NaN, which is falsy, so the card says "Updated recently" and not
  // "Invalid Date".
  const updatedAt = Date.parse(page.updated_at);
  return (
    <li>
      <Link to={buildPagePath(pageId)} className={styles.card}>
        <PageSymbol page={page} />
        <span className={lists.text}>
          <strong>{page.title || 'Untitled'}</strong>
          <span>Updated {updatedAt ? new Date(updatedAt).toLocaleDateString() : 'recently'}</span>
        </span>
      </Link>
    </li>
  );
}

/** One teamspace at a glance: how much it holds, and all of its pages. */
export function TeamspaceHub({ teamspace }: { teamspace: Teamspace }) {
  const { id: teamspaceId, name, icon } = teamspace;
  // Selects the arrangement alone, so that a change elsewhere in the store does not redraw the
  // hub.
  const arrangement = useStore(pageStore, (state) => state.arrangement);
  // The sections of teamspaces go by the prefix `ts-`: id "7" reads section "ts-7". The list is
  // worked out again only when the arrangement or the teamspace changes.
  const items = useMemo(() => listSectionPages(arrangement, `ts-${teamspaceId}`), [arrangement, teamspaceId]);
  usePageMetadata({ title: name });

  // Whatever is not a database counts as a standard page, so the last two counts add up to the
  // first: 5 items with 2 databases give 5, 2 and 3.
  const databases = items.filter(({ type }) => type === 'database').length;
  // The labels also serve as React keys, so they have to differ from each other.
  const counts = [
    ['Total Documents', items.length],
    ['Databases', databases],
    ['Standard Pages', items.length - databases],
  ] as const;
  const create = () => createSidebarPage({ teamspaceId });

  return (
    <div className={cx('teamspace-hub-container', styles.hub)}>
      <header className={cx('teamspace-hub-header', styles.header)}>
        <span className={styles.badge} aria-hidden>
          {icon || 'T'}
        </span>
        <div className={styles.name}>
          <h1>{name}</h1>
          <p>Teamspace Collaboration Hub & Documentation Workspace</p>
        </div>
        <Button onClick={create}>New Page in {name}</Button>
      </header>
      <dl className={cx('teamspace-hub-stats', styles.counts)}>
        {counts.map(([label, count]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{count}</dd>
          </div>
        ))}
      </dl>
      <section className="teamspace-hub-content" aria-labelledby="teamspace-pages">
        <div className={styles.heading}>
          <h2 id="teamspace-pages">Pages & Resources</h2>
          <span>{items.length} items</span>
        </div>
        {items.length > 0 ? (
          <ul className={cx('teamspace-hub-grid', styles.grid)}>
            {items.map(({ id }) => (
              <PageCard key={id} pageId={id} />
            ))}
          </ul>
        ) : (
          <StatePanel state="empty" text="No pages created in this teamspace yet.">
            <Button variant="outline" size="sm" onClick={create}>
              Create first page
            </Button>
          </StatePanel>
        )}
      </section>
    </div>
  );
}
