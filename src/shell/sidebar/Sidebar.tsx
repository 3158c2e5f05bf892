import { Plus } from 'lucide-react';
import { Link } from 'react-router';
import { buildPagePath } from '../../database/engine/links';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { closeSidebarOnPhone, useFrame } from '../frame/frameStore';
import { createPageAt } from '../pages/pageActions';
import { useIsSelected, usePage, usePageTree } from '../pages/usePages';
import styles from './Sidebar.module.css';

function PageLine({ pageId }: { pageId: string }) {
  const page = usePage(pageId);
  const isSelected = useIsSelected(pageId);
  return (
    <li>
      <Link
        to={buildPagePath(pageId)}
        className={styles.page}
        aria-current={isSelected ? 'page' : undefined}
        onClick={closeSidebarOnPhone}
      >
        {page?.title || 'Untitled'}
      </Link>
    </li>
  );
}

function Section({ id, title }: { id: string; title: string }) {
  const { roots } = usePageTree(id);
  if (roots.length === 0) return null;
  return (
    <section>
      <h2 className={styles.heading}>{title}</h2>
      <ul className={styles.list}>
        {roots.map((pageId) => (
          <PageLine key={pageId} pageId={pageId} />
        ))}
      </ul>
    </section>
  );
}

/** The workspace's pages beside the content. */
export function Sidebar() {
  const isOpen = useFrame((state) => state.isSidebarOpen);
  return (
    <nav className={cx('sidebar', styles.sidebar)} aria-label="Workspace" hidden={!isOpen}>
      <Section id="favorites" title="Favorites" />
      <Section id="recent" title="Recent" />
      <Section id="private" title="Private" />
      <Button variant="ghost" size="sm" onClick={() => createPageAt()}>
        <Plus aria-hidden /> Add a page
      </Button>
    </nav>
  );
}
