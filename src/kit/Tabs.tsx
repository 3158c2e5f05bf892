import { Tabs as Primitive } from '@base-ui/react/tabs';
import { dress } from './dress';
import styles from './Tabs.module.css';

export const Tabs = Primitive.Root;
export const TabsList = dress(Primitive.List, styles.list);
export const TabsTab = dress(Primitive.Tab, styles.tab);
export const TabsPanel = dress(Primitive.Panel, styles.panel);
