import { useLocation, useNavigate, useParams } from 'react-router';
import { usePageMetadata } from '../core/app/pageMetadata';
import { Tabs, TabsList, TabsPanel, TabsTab } from '../kit/Tabs';
import styles from './admin.module.css';
import { GrowthTab } from './growth/GrowthTab';
import { SystemHealthTab } from './health/SystemHealthTab';
import { AdminPromptsPortal } from './prompts/AdminPromptsPortal';
import { UserManagementTab } from './users/UserManagementTab';

const TABS = [
  { name: 'users', label: 'Admin', Content: UserManagementTab },
  { name: 'growth', label: 'Growth', Content: GrowthTab },
  { name: 'health', label: 'Health', Content: SystemHealthTab },
  { name: 'prompts', label: 'AI Prompts', Content: AdminPromptsPortal },
];

export function AdminDashboard() {
  const { tab = 'users' } = useParams();
  const navigate = useNavigate();
  usePageMetadata({
    title: 'Admin Command Center',
    description: 'Manage TalvoMindra users, monitor system health, and track growth velocity.',
    keywords: 'admin, dashboard, metrics, management',
    canonical: window.location.origin + useLocation().pathname,
  });
  const open = TABS.find(({ name }) => name === tab);
  return (
    <div className={styles.page}>
      <header className={styles.masthead}>
        <h1>Admin Command Center</h1>
        <p className={styles.muted}>Manage users, monitor system health, and track growth metrics.</p>
      </header>
      <Tabs value={open?.name ?? null} onValueChange={(name) => navigate(`/admin/${name}`)}>
        <TabsList className={styles.tabs} aria-label="Administration">
          {TABS.map(({ name, label }) => (
            <TabsTab key={name} value={name}>
              {label}
            </TabsTab>
          ))}
        </TabsList>
        {open && (
          <TabsPanel key={open.name} value={open.name} className={styles.tab}>
            <open.Content />
          </TabsPanel>
        )}
      </Tabs>
    </div>
  );
}
