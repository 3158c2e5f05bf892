import { use, useEffect } from 'react';
import { flushSync } from 'react-dom';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { watchWaiting } from '../../core/app/historyNavigation';
import { navigateInApp } from '../../core/links/openLink';
import { openInTitle, saveTyped } from '../../data/pages/typedTitle';
import { TemplateService } from '../../data/templates/TemplateService';
import { isBlankPage } from '../../shared/blocks/pageBlocks';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import { isUntitledTitle } from '../../shared/titles';
import { TemplateGallery } from '../../templates';
import { useEditor } from '../page/EditorContext';
import type { PageChrome } from '../page/notionPageProps';
import type { PageEditor } from '../page/pageEditor';
import { RoutePageHostContext } from '../workspace/routePageHost';

/** The editor whose gallery is open: a page and a row's peek can be on screen together. */
const gallery = createStore<{ openIn: PageEditor | null }>(() => ({ openIn: null }));

export const openPageTemplates = (editor: PageEditor): void => gallery.setState({ openIn: editor });
const close = () => gallery.setState({ openIn: null });

/** The gallery of an open page. A template fills the page while it is blank, and becomes a page beside it otherwise. */
export function PageTemplates({ chrome: { page, title, focusTitle } }: { chrome: PageChrome }) {
  const { editor } = useEditor();
  const host = use(RoutePageHostContext);
  const isOpen = useStore(gallery, ({ openIn }) => openIn === editor);
  useEffect(() => (isOpen ? close : undefined), [isOpen]);

  async function applyTemplate(templateId: string): Promise<void> {
    // The title can take the focus once the gallery is gone.
    flushSync(close);
    try {
      if (host && isUntitledTitle(title) && isBlankPage(editor.blocks)) {
        const { document } = editor;
        const [isWaiting, { edits }] = [watchWaiting(), document];
        focusTitle();
        await document.fill(() => TemplateService.applyTemplateToBlock(templateId, page.id));
        // The title must show its new name before that is selected.
        flushSync(host.reload);
        if (document.edits === edits && isWaiting()) focusTitle();
      } else {
        // A row's parent is its database, which holds rows and no pages.
        const parentId = page.type === 'database_row' ? null : page.parent_id;
        await openInTitle({
          making: TemplateService.instantiateTemplate(templateId, parentId),
          open: ({ id }) => navigateInApp(buildPagePath(id)),
          name: ({ id }, typed) => saveTyped(id, typed, (message) => editor.notify('error', message)),
        });
      }
    } catch (error) {
      logger.error('Failed to apply template:', error);
      editor.notify('error', errorText(error, 'Failed to apply template'));
    }
  }

  return isOpen && <TemplateGallery onClose={close} onSelect={applyTemplate} />;
}
