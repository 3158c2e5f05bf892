/*
 * Shows the admin area as tabs, with the open one kept in the address: choosing a tab navigates,
 * and the route's `tab` parameter then picks the panel. Only the content of the open tab is
 * rendered. Except for the list of users, its code is fetched when it is first rendered, with a
 * spinner in its place until then.
 */
import { Suspense } from 'react';
import { useLocation, useNavigate, useParams } from 'react-router';
import { usePageMetadata } from '../core/app/pageMetadata';
import { LoadingSpinner } from '../kit/LoadingSpinner';
import { lazyComponent } from '../kit/lazyComponent';
import { ScreenHeader } from '../kit/ScreenHeader';
import { Tabs, TabsList, TabsPanel, TabsTab } from '../kit/Tabs';
import styles from './admin.module.css';
import { UserManagementTab } from './users/UserManagementTab';

// The list of users opens first, and must not wait for the charts, the map and the prompt editor.
const GrowthTab = lazyComponent(async () => ({ default: (await import('./growth/GrowthTab')).GrowthTab }));
/**
 * The module's named export is handed over as `default`, the shape in which lazy components are
 * loaded.
 */
const SystemHealthTab = lazyComponent(async () => ({
  default: (await import('./health/SystemHealthTab')).SystemHealthTab,
}));
const AdminPromptsPortal = lazyComponent(async () => ({
  default: (await import('./prompts/AdminPromptsPortal')).AdminPromptsPortal,
}));

/**
 * Each `name` is the tab's value and its segment after `/admin/`, so renaming one changes its
 * address.
 */
const TABS = [
  { name: 'users', label: 'Admin', Content: UserManagementTab },
  { name: 'growth', label: 'Growth', Content: GrowthTab },
  { name: 'health', label: 'Health', Content: SystemHealthTab },
  { name: 'prompts', label: 'AI Prompts', Content: AdminPromptsPortal },
];

export function AdminDashboard() {
  const { tab = 'users' } = useParams();
  const navigate = useNavigate();
  // The canonical address is made of origin and path, so a query or hash is left out.
  usePageMetadata({
    title: 'Admin Command Center',
    description: 'Manage TalvoMindra users, monitor system health, and track growth velocity.',
    keywords: 'admin, dashboard, metrics, management',
    canonical: window.location.origin + useLocation().pathname,
  });
  // An unknown name finds nothing: the list of tabs still shows, but with the value null and
  // without a panel.
  const open = TABS.find(({ name }) => name === tab);
  return (
    <div className={styles.page}>
      <ScreenHeader
        title="Admin Command Center"
        description="Manage users, monitor system health, and track growth metrics."
      />
      <Tabs value={open?.name ?? null} onValueChange={(name) => navigate(`/admin/${name}`)}>
        <TabsList aria-label="Administration">
          {TABS.map(({ name, label }) => (
            <TabsTab key={name} value={name}>
              {label}
            </TabsTab>
          ))}
        </TabsList>
        {open && (
          <TabsPanel key={open.name} value={open.name} className={styles.tab}>
            <Suspense fallback={<LoadingSpinner />}>
              <open.Content />
            </Suspense>
          </TabsPanel>
        )}
      </Tabs>
    </div>
  );
}
