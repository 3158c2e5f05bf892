/*
 * Chooses what a link block shows from its stored properties: a linked page when there is a page
 * id, an outside address when there is only a url, and otherwise the empty block. A page picked in
 * the empty block is written through onChange, and once it comes back in data the page branch
 * takes over. The picked page's preview is kept in local state meanwhile, so its card can start
 * filled.
 */
import { useState } from 'react';
import { asRecord, nonEmptyText } from '../../shared/json';
import type { PageRecord } from '../../shared/records';
import type { BlockSlotProps } from '../page/EditorContext';
import { EmptyPageLink } from './EmptyPageLink';
import { LinkedPage, OutsideLink } from './PageLinkCards';
import { getPageLinkIcon, getPageLinkTitle, type PageLinkPreview, type PageLinkVariant } from './pageLinks';

type PageLinkBlockProps = Pick<BlockSlotProps, 'data' | 'onChange' | 'isActive' | 'readOnly'> & {
  onNavigate?: (pageId: string) => void;
};

/** A link to another page or database of the workspace, or to an address outside it. */
export function PageLinkBlock({ data, onChange, isActive, readOnly, onNavigate }: PageLinkBlockProps) {
  const [chosen, setChosen] = useState<PageLinkPreview | null>(null);
  const properties = asRecord(data.properties);
  const pageId = nonEmptyText(properties.page_id);
  const url = nonEmptyText(properties.url) ?? nonEmptyText(data.url);

  if (pageId) {
    // The key remounts the card when the id changes. usePageLinkPreview takes the known preview
    // only as its initial state, so a reused card would begin with the former page.
    return (
      <LinkedPage
        key={pageId}
        pageId={pageId}
        saved={properties}
        chosen={chosen?.id === pageId ? chosen : null}
        isActive={isActive}
        onNavigate={onNavigate}
      />
    );
  }
  if (url) return <OutsideLink url={url} title={properties.title} isActive={isActive} />;

  const choose = (page: PageRecord, variant: PageLinkVariant) => {
    const title = getPageLinkTitle(page);
    const icon = getPageLinkIcon(page);
    const target = { page_id: page.id, title, display_variant: variant, ...(icon && { icon }) };
    setChosen({ id: page.id, title, icon, type: page.type || 'page' });
    onChange({ properties: { ...properties, ...target } });
  };
  return (
    <EmptyPageLink
      blockId={data.id}
      savedVariant={properties.display_variant}
      isActive={isActive}
      readOnly={readOnly}
      onChoose={choose}
    />
  );
}
