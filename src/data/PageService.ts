import {
  createDatabaseProperty,
  deleteDatabaseProperty,
  getActualDatabaseSchemaForPanel,
  getDatabaseSchema,
  getKnownDatabaseId,
  getParentDatabaseId,
  updateDatabaseProperty,
} from './databaseSchemas';
import {
  getNativeDatabaseParentViaApi,
  getPage,
  getPageBreadcrumbs,
  getPageViaApi,
  getVersionHistory,
  probePageAccess,
} from './pageApi';
import {
  clearNativePageListCache,
  getAllPages,
  getAllPagesViaApi,
  hydrateMissingDatabaseParentsFromRows,
} from './pageList';
import { transformBlockToPage } from './pageRecords';
import {
  appendNativeShareContent,
  exportPage,
  getNativeShareSaveCapabilities,
  mergeImportedContent,
} from './pageSharing';
import {
  createPage,
  deletePermanently,
  getAvailableDatabases,
  getTrashedPages,
  markPageOpened,
  moveBlock,
  moveToTrash,
  restoreFromTrash,
  updatePage,
} from './pageWrites';
import { getPropertyColors, validatePropertyConfig } from './propertyConfigs';
import { createTeamspace, getTeamspaces } from './teamspaces';
import { extractTitleFromProperties, extractTitleFromProperty } from './titles';

/** Pages, databases and database rows: everything that screens read and write of them. */
export const PageService = {
  transformBlockToPage,
  extractTitleFromProperty,
  extractTitleFromProperties,

  getAllPages,
  getAllPagesViaApi,
  clearNativePageListCache,
  hydrateMissingDatabaseParentsFromRows,
  getNativeDatabaseParentViaApi,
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
  getAvailableDatabases,
  getPageBreadcrumbs,
  getTeamspaces,
  createTeamspace,

  getDatabaseSchema,
  createDatabaseProperty,
  updateDatabaseProperty,
  deleteDatabaseProperty,
  getActualDatabaseSchemaForPanel,
  getPropertyColors,
  validatePropertyConfig,
  getKnownDatabaseId,
  getParentDatabaseId,

  getNativeShareSaveCapabilities,
  appendNativeShareContent,
  mergeImportedContent,
  exportPage,
  getVersionHistory,
};
