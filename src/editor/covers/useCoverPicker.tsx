import { use, useState } from 'react';
import { leaveFocusTo } from '../../kit/hand/focusHandover';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import { getCoverInfo, isValidCover } from '../../shared/coverRules';
import type { PageChrome } from '../page/notionPageProps';
import { RoutePageHostContext } from '../workspace/routePageHost';

export const CoverPicker = lazyComponent(() => import('./CoverPicker'));

/** A page's cover, the ways to open its picker, and the picker itself while it is open. */
export function useCoverPicker({ page, userId, changeCover }: PageChrome) {
  const host = use(RoutePageHostContext);
  const [isOpen, setOpen] = useState(false);
  const info = getCoverInfo(page);
  const cover = isValidCover(info) && (info.type === 'color' || info.type === 'image') ? info : null;
  const hasCover = cover !== null;

  // The button that adds or removes the cover goes with its work; the one that takes its place gets the focus.
  const change: PageChrome['changeCover'] = (next) => {
    // A row may lie over the page that it was opened from.
    leaveFocusTo(() => [...document.querySelectorAll('.page-cover button:first-child, .add-cover-button')].at(-1));
    return changeCover(next);
  };

  const open = () => setOpen(true);
  const close = () => {
    setOpen(false);
    host?.onCloseCoverOptions();
  };
  const picker = (isOpen || host?.showCoverOptionsForNoCover) && (
    <OverlayPart onCancel={close}>
      <CoverPicker userId={userId} hasCover={hasCover} onChoose={change} onClose={close} />
    </OverlayPart>
  );
  return {
    cover,
    picker,
    changeCover: open,
    removeCover: () => change(null),
    addCover: host?.onRequestCoverOptions ?? open,
  };
}
