import { createPart } from '../../core/app/AppPart';

/* A page can be read and written without these, so they load together on first use. */

const menus = () => import('./menus');

export const blockMenu = createPart(async () => (await menus()).BlockMenu);
export const columnMenu = createPart(async () => (await menus()).ColumnMenu);
export const formattingToolbar = createPart(async () => (await menus()).FormattingToolbar);
export const mentionPopup = createPart(async () => (await menus()).MentionPopup);
export const selectionToolbar = createPart(async () => (await menus()).SelectionToolbar);

export const MENUS = [blockMenu, columnMenu, formattingToolbar, mentionPopup, selectionToolbar];
