import { UniversalSearch } from '../../header';
import { openPage } from '../pages/pageActions';
import { usePages } from '../pages/usePages';
import { closeSidebarOnPhone } from './frameStore';

/** Subscribes to the page list by itself, so that the frame does not render again with every page change. */
export function WorkspaceSearch() {
  return <UniversalSearch pages={usePages()} onOpenPage={openPage} onNavigate={closeSidebarOnPhone} />;
}
