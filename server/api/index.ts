import type { Hono } from 'hono';
import type { ServerContext } from '../context';
import { automations } from './automations';
import { blocks } from './blocks';
import { changeStream } from './changeStream';
import { chatSessions } from './chatSessions';
import { conversation } from './conversation';
import { databaseQuery } from './databaseQuery';
import { databaseSchemas } from './databaseSchemas';
import { databaseViews } from './databaseViews';
import { pageExport } from './export/pageExport';
import { type ApiEnv, createFrame } from './frame';
import { home } from './home';
import { mediaDownload } from './mediaDownload';
import { membership } from './membership';
import { notificationDevices } from './notificationDevices';
import { pages } from './pages';
import { reminders } from './reminders';
import { storage } from './storage';
import { templates } from './templates';

/** The REST API below `/api`: one file a resource, each joined here with `api.route('/', resource(context))`. */
export function createApi(context: ServerContext): Hono<ApiEnv> {
  const api = createFrame(context);
  for (const resource of [
    pages,
    pageExport,
    blocks,
    databaseSchemas,
    databaseViews,
    databaseQuery,
    automations,
    conversation,
    reminders,
    notificationDevices,
    templates,
    home,
    chatSessions,
    mediaDownload,
    storage,
    changeStream,
    membership,
  ]) {
    api.route('/', resource(context));
  }
  return api;
}
