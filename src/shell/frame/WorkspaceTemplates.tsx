/*
 * Shows the template gallery while the frame store marks it open, and turns a chosen template into
 * a new page, with failures shown as a notice.
 */
import { TemplateService } from '../../data/templates/TemplateService';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { TemplateGallery } from '../../templates';
import { handleNewPage, openNewPage } from '../pages/pageActions';
import { notify } from '../pages/workspaceNotices';
import { frameStore, useFrame } from './frameStore';

const close = () => frameStore.setState({ isTemplateGalleryOpen: false });

async function applyTemplateAndOpen(templateId: string): Promise<void> {
  // Closes before the request starts, so the gallery does not stay up while the page is made, nor
  // come back on failure.
  close();
  const make = async () => {
    const page = await TemplateService.instantiateTemplate(templateId);
    handleNewPage(page);
    return page;
  };
  try {
    // make() is called at once and its promise passed on; handleNewPage has run by the time that
    // promise yields the page.
    await openNewPage(make());
  } catch (error) {
    logger.error('Error applying template:', error);
    notify(errorText(error, 'Failed to apply template'));
  }
}

/** The gallery that the top bar and the phone's sidebar open: a chosen template becomes a new page. */
export function WorkspaceTemplates() {
  const isOpen = useFrame((state) => state.isTemplateGalleryOpen);
  return isOpen && <TemplateGallery onClose={close} onSelect={applyTemplateAndOpen} />;
}
