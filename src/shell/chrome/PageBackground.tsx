/*
 * Connects the color panel to the open page: the current color is read from the page's properties,
 * and a choice goes to the editor's command rather than straight into the page. A locked page
 * disables the panel.
 */
import { useEffect, useRef } from 'react';
import { isPageLocked } from '../../data/pages/pageFlags';
import { loadEditorColorPanel } from '../../editor';
import { tabStopsOf } from '../../kit/hand/keys';
import { lazyComponent } from '../../kit/lazyComponent';
import { readPageAppearance } from '../../shared/contentColors';
import { asRecord } from '../../shared/json';
import { notify, useSelectedPage } from '../pages';
import { useEditorCommands } from '../pages/PageContext';

const EditorColorPanel = lazyComponent(async () => ({ default: await loadEditorColorPanel() }));

/** The picker for the open page's background. */
export default function PageBackground({ takesFocus }: { takesFocus: boolean }) {
  const page = useSelectedPage();
  const { setPageBackground } = useEditorCommands();
  const panel = useRef<HTMLDivElement>(null);
  // Moves the focus to the panel's first tab stop, but only if the caller asks for it; a panel
  // without tab stops is left alone.
  useEffect(() => {
    if (takesFocus && panel.current) tabStopsOf(panel.current)[0]?.focus();
  }, [takesFocus]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu around it would take the panel's keys for its own
    <div ref={panel} onKeyDown={(event) => event.key !== 'Escape' && event.stopPropagation()}>
      {/* biome-ignore lint/a11y/useValidAriaRole: says which of the palette's colors are meant */}
      <EditorColorPanel
        label="Background"
        role="background"
        value={readPageAppearance(asRecord(page?.properties).appearance).pageBackground}
        disabled={isPageLocked(page)}
        onChange={(color) => {
          // Without an editor there is no command at all; with one, a falsy result means that the
          // color was not applied. Each case has its own notice.
          if (!setPageBackground) notify('Open the page editor before changing its background.');
          else if (!setPageBackground(color)) notify('Could not apply the page background. Try again.');
        }}
      />
    </div>
  );
}
