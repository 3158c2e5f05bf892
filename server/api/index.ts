/*
 * Builds the whole API as one Hono app. The frame makes the app from the server's context, then
 * each resource is called with that same context and returns its own routes, which are joined to
 * the app before it is handed back.
 */
import type { Hono } from 'hono';
import type { ServerContext } from '../context';
import { apiKeys } from './admin/apiKeys';
import { prompts } from './admin/prompts';
import { assistant } from './ai';
import { quickTasks } from './capture/quickTasks';
import { recordings } from './capture/recordings';
import { changeStream } from './changeStream';
import { automations } from './databases/automations';
import { chartExport } from './databases/chartExport';
import { databaseQuery } from './databases/databaseQuery';
import { databaseSchemas } from './databases/databaseSchemas';
import { databaseSetup } from './databases/databaseSetup';
import { databaseViews } from './databases/databaseViews';
import { rowBatches } from './databases/rowBatches';
import { rowEdits } from './databases/rowEdits';
import { pageExport } from './export/pageExport';
import { mediaDownload } from './files/mediaDownload';
import { storage } from './files/storage';
import { type ApiEnv, createFrame } from './frame';
import { imports } from './import/imports';
import { membership } from './membership';
import { blocks } from './pages/blocks';
import { commentsAndMentions } from './pages/commentsAndMentions';
import { home } from './pages/home';
import { pages } from './pages/pages';
import { templates } from './pages/templates';
import { columnReminders } from './reminders/columnReminders';
import { notificationDevices } from './reminders/notificationDevices';
import { reminders } from './reminders/reminders';

/** The REST API below `/api`: one file a resource, each joined here with `api.route('/', resource(context))`. */
export function createApi(context: ServerContext): Hono<ApiEnv> {
  const api = createFrame(context);
  // Hono tries routes in the order in which they were registered, so where the paths of two
  // resources overlap, the earlier one in this list gets the request first. A new resource answers
  // only once it stands here, and must be a function from the context to a Hono app.
  for (const resource of [
    pages,
    pageExport,
    blocks,
    databaseSchemas,
    databaseSetup,
    databaseViews,
    databaseQuery,
    chartExport,
    rowBatches,
    rowEdits,
    automations,
    commentsAndMentions,
    reminders,
    columnReminders,
    notificationDevices,
    quickTasks,
    recordings,
    templates,
    home,
    assistant,
    mediaDownload,
    storage,
    changeStream,
    membership,
    imports,
    apiKeys,
    prompts,
  ]) {
    // Joined at the root, so every resource spells out its full path below the API itself, as
    // membership does with /auth/ensure-membership.
    api.route('/', resource(context));
  }
  return api;
}
