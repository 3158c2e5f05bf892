import { House, Import, LayoutTemplate, Library, type LucideIcon, Trash2 } from 'lucide-react';

interface WorkspaceLink {
  label: string;
  /** Null for "Templates", which opens a dialog. */
  path: string | null;
  Icon: LucideIcon;
}

/** The workspace's own screens, in the top bar and, on phones, in the sidebar. */
export const WORKSPACE_LINKS: readonly WorkspaceLink[] = [
  { label: 'Dashboard', path: '/dashboard', Icon: House },
  { label: 'TalvoDocs', path: '/talvodocs', Icon: Library },
  { label: 'Imports', path: '/imports', Icon: Import },
  { label: 'Templates', path: null, Icon: LayoutTemplate },
  { label: 'Trash', path: '/trash', Icon: Trash2 },
];
