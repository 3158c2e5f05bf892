import { Suspense, use, useState } from 'react';
import { getCoverInfo, isValidCover } from '../../data/pages/coverRules';
import { lazyComponent } from '../../kit/lazyComponent';
import type { PageChrome } from '../page/notionPageProps';
import { RoutePageHostContext } from '../workspace/routePageHost';

const CoverPicker = lazyComponent(() => import('./CoverPicker'));

/** A page's cover, the ways to open its picker, and the picker itself while it is open. */
export function useCoverPicker({ page, userId, changeCover }: PageChrome) {
  const host = use(RoutePageHostContext);
  const [isOpen, setOpen] = useState(false);
  const info = getCoverInfo(page);
  const cover = isValidCover(info) && (info.type === 'color' || info.type === 'image') ? info : null;
  const open = () => setOpen(true);
  const close = () => {
    setOpen(false);
    host?.onCloseCoverOptions();
  };
  const picker = (isOpen || host?.showCoverOptionsForNoCover) && (
    <Suspense>
      <CoverPicker userId={userId} hasCover={cover !== null} onChoose={changeCover} onClose={close} />
    </Suspense>
  );
  return { cover, picker, changeCover: open, addCover: host?.onRequestCoverOptions ?? open };
}
