import { House, Library, type LucideIcon, Trash2 } from 'lucide-react';

interface WorkspaceLink {
  label: string;
  path: string;
  Icon: LucideIcon;
}

/** The workspace's own screens, in the top bar and, on phones, in the sidebar. */
export const WORKSPACE_LINKS: readonly WorkspaceLink[] = [
  { label: 'Dashboard', path: '/dashboard', Icon: House },
  { label: 'TalvoDocs', path: '/talvodocs', Icon: Library },
  { label: 'Trash', path: '/trash', Icon: Trash2 },
];
