/*
 * Translates the names that callers use for tables, schemas and functions into those of the
 * backend. A name without an entry passes through unchanged, so old and current names both work.
 * Calls to functions that have become an action of another also get a new body and, where needed,
 * a new method.
 */
import type { FunctionInvokeOptions } from '@supabase/supabase-js';
import { config } from '../config';

/** What older names of tables, schemas and functions are called on the backend. */
const TABLE_NAME_MAP: Readonly<Record<string, string>> = {
  gmail_emails: 'emails',
  outlook_emails: 'emails',
  gmail_summaries: 'email_summaries',
  outlook_summaries: 'email_summaries',
  gmail_replies: 'email_replies',
  outlook_replies: 'email_replies',
  gmail_feedback: 'email_feedback',
  outlook_feedback: 'email_feedback',
  block_permissions: 'permissions',
};

/**
 * All of these collapse into the one configured schema.
 */
const LEGACY_APP_SCHEMAS = ['core', 'notion', 'integrations', 'infra', 'analytics'];

/**
 * A key with a slash needs its entry in `FUNCTION_ACTION_MAP` too, or the target is called without
 * an action.
 */
const FUNCTION_NAME_MAP: Readonly<Record<string, string>> = {
  'system-health': 'talvo-mindra-system-health',
  'analytics-ingest': 'talvo-mindra-analytics-ingest',
  'admin-operations': 'talvo-mindra-admin-operations',
  'admin-operations/list-users': 'talvo-mindra-admin-operations',
  'admin-operations/update-role': 'talvo-mindra-admin-operations',
};

/** Older functions that are now one action of another. */
const FUNCTION_ACTION_MAP: Readonly<Record<string, string>> = {
  'admin-operations/list-users': 'list-users',
  'admin-operations/update-role': 'update-role',
};

export const tableName = (name: string) => TABLE_NAME_MAP[name] ?? name;
export const schemaName = (name: string) => (LEGACY_APP_SCHEMAS.includes(name) ? config.backendAppSchema : name);

/**
 * For example, `admin-operations/list-users` with GET becomes a POST to
 * `talvo-mindra-admin-operations` with the body `{ action: 'list-users' }`.
 */
export function resolveFunctionInvocation(
  name: string,
  options: FunctionInvokeOptions = {},
): { name: string; options: FunctionInvokeOptions } {
  const target = FUNCTION_NAME_MAP[name] ?? name;
  const action = FUNCTION_ACTION_MAP[name];
  if (!action) return { name: target, options };
  const body = typeof options.body === 'object' ? options.body : {};
  // A GET request cannot carry the body that names the action. The caller's fields are spread
  // last, so an `action` among them would win.
  return {
    name: target,
    options: {
      ...options,
      ...(options.method === 'GET' && { method: 'POST' as const }),
      body: { action, ...body },
    },
  };
}
