import { transformBlockToPage } from '../../shared/pageRecords';
import { extractTitleFromProperties, extractTitleFromProperty } from '../../shared/titles';
import {
  createDatabaseProperty,
  deleteDatabaseProperty,
  getActualDatabaseSchemaForPanel,
  getDatabaseSchema,
  getKnownDatabaseId,
  getParentDatabaseId,
  updateDatabaseProperty,
} from '../databases/databaseSchemas';
import { getPropertyColors, validatePropertyConfig } from '../databases/propertyConfigs';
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
import { createTeamspace, getTeamspaces } from './teamspaces';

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
