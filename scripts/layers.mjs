// Holds the layers of the code: every import is resolved to a file and checked against the table below.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { posix } from 'node:path';

const ENGINE = ['src/shared', 'src/database/engine'];

/**
 * From the ground up. A folder may import the folders above it in this table, or only those of `knows`.
 * `packages` lists all that it may import from outside. An area with a `door` is entered through its `index.ts`.
 */
const LAYERS = [
  { folder: 'src/shared', knows: [], packages: /^(zod|dequal|mdast|micromark)/ },
  { folder: 'src/platform', knows: [] },
  { folder: 'src/kit', knows: [] },
  { folder: 'src/database/engine', knows: ['src/shared'], packages: /^(zod|dequal|papaparse|d3-)/ },
  { folder: 'src/core' },
  { folder: 'src/data' },
  { folder: 'src/comments' },
  { folder: 'src/templates', door: true },
  { folder: 'src/database/session' },
  { folder: 'src/database/cells' },
  { folder: 'src/database/filters' },
  { folder: 'src/database/views' },
  { folder: 'src/database/controls', door: true },
  { folder: 'src/ai', door: true },
  { folder: 'src/capture', door: true },
  { folder: 'src/editor', door: true },
  { folder: 'src/settings', door: true },
  { folder: 'src/admin', door: true },
  { folder: 'src/header', door: true },
  { folder: 'src/shell', door: true },
  { folder: 'src/main.tsx' },
  { folder: 'server', knows: ENGINE, packages: /^(?!react|slate|zustand|@base-ui|@dnd-kit|@tauri-apps|@capacitor)/ },
];

const IMPORT = /^(?:import|export)\b[^'";]*?\bfrom '([^']+)'|^import '([^']+)'|\bimport\('([^']+)'\)/gm;

/** Tests and their helpers may use whatever they need to set a scene. */
const isTest = (path) => /\.test\.tsx?$|\/testing(\/|\.tsx?$)/.test(path);
const layerOf = (path) => LAYERS.find(({ folder }) => path === folder || path.startsWith(`${folder}/`));

/** Why this file may not import that file (a path from the project's root) or package; null when it may. */
function refusal(file, target, isPackage) {
  const from = layerOf(file);
  if (!from) return 'it belongs to no layer';
  if (isPackage) return !from.packages || from.packages.test(target) ? null : `${from.folder} may not use this package`;
  const to = layerOf(target);
  if (to === from) return null;
  const known = from.knows ?? LAYERS.slice(0, LAYERS.indexOf(from)).map(({ folder }) => folder);
  if (!to || !known.includes(to.folder)) return `${from.folder} does not know ${to?.folder ?? target}`;
  return to.door && target !== `${to.folder}/index.ts` ? `${to.folder} is entered through its index.ts` : null;
}

function resolve(file, specifier) {
  const path = posix.join(posix.dirname(file), specifier.split('?')[0]);
  const candidates = ['', '.ts', '.tsx', '/index.ts'].map((ending) => path + ending);
  return candidates.find((candidate) => existsSync(candidate) && statSync(candidate).isFile()) ?? path;
}

function* refusals() {
  const files = ['src', 'server']
    .flatMap((folder) =>
      readdirSync(folder, { recursive: true }).map((name) => `${folder}/${name.replaceAll('\\', '/')}`),
    )
    .filter((path) => /\.tsx?$/.test(path) && !isTest(path));
  for (const file of files) {
    for (const match of readFileSync(file, 'utf8').matchAll(IMPORT)) {
      const specifier = match[1] ?? match[2] ?? match[3];
      const isPackage = !specifier.startsWith('.');
      const reason = refusal(file, isPackage ? specifier : resolve(file, specifier), isPackage);
      if (reason) yield `${file} imports '${specifier}': ${reason}`;
    }
  }
}

for (const line of refusals()) {
  console.error(line);
  process.exitCode = 1;
}
