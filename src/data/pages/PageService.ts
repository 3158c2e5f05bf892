import { getPage, getPageViaApi, getVersionHistory, probePageAccess } from './pageApi';
import { getAllPages } from './pageList';
import { appendToPage, exportPage } from './pageSharing';
import {
  createPage,
  deletePermanently,
  getTrashedPages,
  markPageOpened,
  moveBlock,
  moveToTrash,
  restoreFromTrash,
  updatePage,
} from './pageWrites';
import { createTeamspace } from './teamspaces';

/** Pages, databases and database rows: everything that screens read and write of them. */
export const PageService = {
  getAllPages,
  getPageViaApi,
  getPage,
  probePageAccess,

  createPage,
  updatePage,
  markPageOpened,
  moveToTrash,
  restoreFromTrash,
  getTrashedPages,
  deletePermanently,
  moveBlock,
  createTeamspace,

  appendToPage,
  exportPage,
  getVersionHistory,
};
