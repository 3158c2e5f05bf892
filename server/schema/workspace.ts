import blocks from './050-blocks.sql?raw';
import databases from './051-databases.sql?raw';
import conversation from './052-conversation.sql?raw';
import reminders from './053-reminders.sql?raw';
import assistant from './054-assistant.sql?raw';
import capture from './055-capture.sql?raw';
import administration from './056-administration.sql?raw';
import procedures from './057-procedures.sql?raw';
import changeNotices from './058-change-notices.sql?raw';
import type { SchemaStep } from './index';

/** The tables of the workspace: `050` and later. */
export const workspaceSteps: SchemaStep[] = [
  { name: '050-blocks', sql: blocks },
  { name: '051-databases', sql: databases },
  { name: '052-conversation', sql: conversation },
  { name: '053-reminders', sql: reminders },
  { name: '054-assistant', sql: assistant },
  { name: '055-capture', sql: capture },
  { name: '056-administration', sql: administration },
  { name: '057-procedures', sql: procedures },
  { name: '058-change-notices', sql: changeNotices },
];
