/*
 * Renders the icon button and the Add cover button above a page's title, and opens the icon picker
 * from the former. The picker is loaded on demand, and both pickers are handed to usePreload
 * beforehand. Choosing an icon calls changeIcon from the page's chrome, and the new icon comes
 * back through the same prop. The picker's draft and the return of the focus are handled here
 * because this component outlives the popover.
 */
import { FileText, ImageIcon, Smile } from 'lucide-react';
import { useRef, useState } from 'react';
import { PageIcon } from '../../comments/PageIcon';
import { usePreload } from '../../core/app/AppPart';
import { cx } from '../../kit/cx';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import type { PageChrome } from '../page/notionPageProps';
import type { IconPickerDraft } from './IconPicker';
import styles from './PageIconButtons.module.css';
import { CoverPicker } from './useCoverPicker';

/**
 * Created once at module level, because a new lazy component on each render would make React
 * remount the picker and lose its state. The import of IconPickerDraft is for its type alone and
 * does not load the module.
 */
const IconPicker = lazyComponent(() => import('./IconPicker'));
/**
 * As a constant outside the component, the list is the same array on every render.
 */
const PRELOADED = [IconPicker, CoverPicker];

interface PageIconButtonsProps {
  chrome: PageChrome;
  /** Given while the page has no cover. */
  onAddCover?: () => void;
}

/** Above the title: the page's icon, and the buttons that add an icon or a cover. */
export function PageIconButtons({ chrome: { icon, isLocked, userId, changeIcon }, onAddCover }: PageIconButtonsProps) {
  const [isPicking, setPicking] = useState(false);
  usePreload(PRELOADED);
  // The picker is unmounted on closing, so its tab and chosen file live here and are there again
  // at the next opening.
  const [draft, setDraft] = useState<IconPickerDraft>({ tab: 'emoji' });
  // One button for both states, so that the focus stays on it when an icon is chosen or removed.
  const button = useRef<HTMLButtonElement>(null);
  const close = () => {
    setPicking(false);
    // The focus returns to the button only if it is still inside the picker or has fallen back to
    // the body. If the user closed the picker by moving to another control, such as the title, the
    // focus stays there.
    if (document.activeElement?.matches('body, .icon-picker-menu, .icon-picker-menu *'))
      button.current?.focus({ preventScroll: true });
  };
  // A locked page shows its icon as a disabled button, and no button at all if it has none.
  // Cancelling the overlay only resets the state, whereas closing from within the picker also
  // looks after the focus.
  return (
    <div className={cx('add-cover-button-container', styles.row, icon && !onAddCover && styles.overCover)}>
      {(icon || !isLocked) && (
        <button
          ref={button}
          type="button"
          className={icon ? styles.icon : cx('add-icon-button page-header-action-button', styles.add)}
          aria-label={icon ? 'Change page icon' : undefined}
          aria-haspopup="dialog"
          aria-expanded={isPicking}
          disabled={isLocked}
          onClick={() => setPicking(!isPicking)}
        >
          {icon ? (
            <PageIcon icon={icon} size="page" fallback={<FileText />} />
          ) : (
            <>
              <Smile aria-hidden /> Add icon
            </>
          )}
        </button>
      )}
      {onAddCover && !isLocked && (
        <button
          type="button"
          className={cx('add-cover-button page-header-action-button', styles.add)}
          aria-haspopup="dialog"
          onClick={onAddCover}
        >
          <ImageIcon aria-hidden /> Add cover
        </button>
      )}
      {isPicking && (
        <OverlayPart onCancel={() => setPicking(false)}>
          <IconPicker
            anchor={button}
            userId={userId}
            hasIcon={icon !== null}
            draft={draft}
            onDraftChange={setDraft}
            onChoose={changeIcon}
            onClose={close}
          />
        </OverlayPart>
      )}
    </div>
  );
}
