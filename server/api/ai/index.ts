/*
 * Builds the router of the assistant's API by calling every resource in one list with the same
 * server context and merging the routers that they return.
 */
import { Hono } from 'hono';
import type { ServerContext } from '../../context';
import type { ApiEnv } from '../frame';
import { answerStream } from './answerStream';
import { chatGptSignIn } from './chatGptSignIn';
import { chatSessions } from './chatSessions';
import { diagnostics } from './diagnostics';
import { mindras } from './mindras';
import { modelLists } from './modelLists';
import { pageOperations } from './pageOperations';
import { providerCredentials } from './providerCredentials';
import { speech } from './speech';

const RESOURCES = [
  answerStream,
  chatGptSignIn,
  chatSessions,
  diagnostics,
  mindras,
  modelLists,
  pageOperations,
  providerCredentials,
  speech,
];

export function assistant(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  // Mounting at the root adds no prefix, so each resource must spell out its full path.
  for (const resource of RESOURCES) api.route('/', resource(context));
  return api;
}
