import { use, useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { watchWaiting } from '../../core/app/historyNavigation';
import { navigateInApp } from '../../core/links/openLink';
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
export function PageTemplates({ chrome: { page, title } }: { chrome: PageChrome }) {
  const { editor } = useEditor();
  const host = use(RoutePageHostContext);
  const isOpen = useStore(gallery, ({ openIn }) => openIn === editor);
  useEffect(() => (isOpen ? close : undefined), [isOpen]);

  async function applyTemplate(templateId: string): Promise<void> {
    close();
    const isWaiting = watchWaiting();
    try {
      if (host && isUntitledTitle(title) && isBlankPage(editor.blocks)) {
        await editor.document.fill(() => TemplateService.applyTemplateToBlock(templateId, page.id));
        host.reload();
      } else {
        // A row's parent is its database, which holds rows and no pages.
        const parentId = page.type === 'database_row' ? null : page.parent_id;
        const created = await TemplateService.instantiateTemplate(templateId, parentId);
        if (isWaiting()) navigateInApp(buildPagePath(created.id));
      }
    } catch (error) {
      logger.error('Failed to apply template:', error);
      editor.notify('error', errorText(error, 'Failed to apply template'));
    }
  }

  return isOpen && <TemplateGallery onClose={close} onSelect={applyTemplate} />;
}
