import { UniversalSearch } from '../../components/NavigationHeader';
import { openPage } from '../pages/pageActions';
import { usePages } from '../pages/usePages';
import { closeSidebarOnPhone } from './frameStore';

/** The search over this workspace's pages. It follows the page list by itself, so that the frame is not redrawn. */
export function WorkspaceSearch() {
  return <UniversalSearch pages={usePages()} onOpenPage={openPage} onNavigate={closeSidebarOnPhone} />;
}
