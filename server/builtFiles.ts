import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

const here = import.meta.dirname;

/** The SQL lies beside this source file, and the build puts a copy beside its bundles. */
export const schemaFolder = join(here, 'schema');

/** Under test, code that runs from its source uses the threads of the newest build. */
const bundles = existsSync(join(here, 'main.ts')) ? join(here, '../dist/builds/server') : here;

/** Where the build puts a file `<name>.worker.ts`. */
export const workerFile = (name: string) => pathToFileURL(join(bundles, `${name}.worker.js`));
