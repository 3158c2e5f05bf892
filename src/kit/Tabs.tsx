/*
 * Base UI's tab parts, with the kit's classes on list, tab and panel; the root passes through
 * unstyled.
 */
import { Tabs as Primitive } from '@base-ui/react/tabs';
import { styled } from './styled';
import styles from './Tabs.module.css';

export const Tabs = Primitive.Root;
export const TabsList = styled(Primitive.List, styles.list);
export const TabsTab = styled(Primitive.Tab, styles.tab);
export const TabsPanel = styled(Primitive.Panel, styles.panel);
