/*
 * Runs the chosen benchmarks, or all of them when none is named, and prints their figures through
 * report. They run one after another in the order of the table below, so that they do not compete
 * for the machine. A figure over its budget makes the process end with code 1.
 */
import { benchAdmin } from './admin';
import { benchAssistant } from './assistant';
import { benchDatabases } from './databases';
import { benchEditor } from './editor';
import { benchEngine } from './engine';
import { benchEngineViews } from './engineViews';
import { benchImages } from './images';
import { benchImport } from './import';
import { benchLayouts } from './layouts';
import { type Bench, report } from './measure';
import { benchOpenPages } from './openPages';
import { benchRowQuery } from './rowQuery';
import { benchSaves } from './saves';
import { benchScriptSizes } from './scriptSizes';
import { benchSearch } from './search';
import { benchStartup } from './startup';
import { benchTable } from './table';
import { benchWorkspace } from './workspace';

/** Every area's figures; `npm run bench -- engine` measures one area alone. */
const areas: Record<string, Bench> = {
  assistant: benchAssistant,
  databases: benchDatabases,
  admin: benchAdmin,
  editor: benchEditor,
  engine: benchEngine,
  engineViews: benchEngineViews,
  import: benchImport,
  images: benchImages,
  layouts: benchLayouts,
  openPages: benchOpenPages,
  rowQuery: benchRowQuery,
  saves: benchSaves,
  scriptSizes: benchScriptSizes,
  search: benchSearch,
  startup: benchStartup,
  table: benchTable,
  workspace: benchWorkspace,
};

/**
 * The arguments are compared with the keys of areas as they are; a name that matches none selects
 * nothing.
 */
const chosen = process.argv.slice(2);
for (const [name, bench] of Object.entries(areas)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  // Setting the exit code instead of exiting lets the remaining areas still run and report.
  if (!report(await bench())) process.exitCode = 1;
}
