import type { DatabaseRow, DateValue } from './databaseTypes';
import type { JsonRecord } from './json';

export interface QuickTaskRequest {
  text: string;
  timezone: string;
  reference_at: string;
  /** On a create: the preview's `parsed`, unchanged, or null without a preview. */
  parsed?: JsonRecord | null;
  database_id: string | null;
  /** One id makes one task without a preview, however often it is sent. */
  request_id?: string;
}

export interface QuickTaskDatabase {
  /** Null for the default Tasks database before its first task. */
  id: string | null;
  title: string;
}

export interface QuickTaskSummary {
  title: string;
  notes?: string;
  due?: DateValue;
  priority?: string;
  /** What was assumed, and the words that were not used. */
  ambiguities?: string[];
}

export interface QuickTaskPreview {
  preview?: QuickTaskSummary;
  parsed?: JsonRecord;
  target_database?: QuickTaskDatabase;
  targetDatabase?: QuickTaskDatabase;
}

export interface QuickTaskCreation {
  task?: DatabaseRow & { title?: string };
  parsed?: { title?: string };
  database?: QuickTaskDatabase;
  preview?: QuickTaskSummary;
}

export interface QuickTaskDatabaseOption {
  id: string;
  title: string;
  page_title: string;
  database_title: string;
  title_mismatch: boolean;
  is_tasks_template: boolean;
}

export interface QuickTaskDatabaseOptions {
  databases: QuickTaskDatabaseOption[];
  default_database_id: string | null;
}
