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

const LEGACY_APP_SCHEMAS = ['core', 'notion', 'integrations', 'infra', 'analytics'];

const FUNCTION_NAME_MAP: Readonly<Record<string, { name: string; action?: string }>> = {
  'system-health': { name: 'talvo-mindra-system-health' },
  'analytics-ingest': { name: 'talvo-mindra-analytics-ingest' },
  'admin-operations': { name: 'talvo-mindra-admin-operations' },
  'admin-operations/list-users': { name: 'talvo-mindra-admin-operations', action: 'list-users' },
  'admin-operations/update-role': { name: 'talvo-mindra-admin-operations', action: 'update-role' },
};

export const tableName = (name: string) => TABLE_NAME_MAP[name] ?? name;
export const schemaName = (name: string) => (LEGACY_APP_SCHEMAS.includes(name) ? config.backendAppSchema : name);

export function resolveFunctionInvocation(
  name: string,
  options: FunctionInvokeOptions = {},
): { name: string; options: FunctionInvokeOptions } {
  const target = FUNCTION_NAME_MAP[name];
  if (!target?.action) return { name: target?.name ?? name, options };
  const body = typeof options.body === 'object' ? options.body : {};
  return {
    name: target.name,
    options: {
      ...options,
      ...(options.method === 'GET' && { method: 'POST' as const }),
      body: { action: target.action, ...body },
    },
  };
}
