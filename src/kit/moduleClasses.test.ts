/*
 * Reads the component sources as text and fails for each class that is taken from an imported
 * style sheet in which no such class is found.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';
import { expect, it } from 'vitest';

const IMPORT = /^import (\w+) from '([^']+\.module\.css)';/gm;

/** Names such as `styles.badge` that the imported sheet does not define. */
function missingClasses(file: string): string[] {
  const code = readFileSync(file, 'utf8');
  return [...code.matchAll(IMPORT)].flatMap(([, name = '', path = '']) => {
    const sheet = readFileSync(posix.join(posix.dirname(file), path), 'utf8');
    const defined = new Set([...sheet.matchAll(/\.([a-zA-Z][\w-]*)/g)].map(([, className]) => className));
    // The import lines are cut out first: in one that imports `styles` from './styles.module.css',
    // the path itself would count as a use of a class `module`.
    const used = [...code.replace(IMPORT, '').matchAll(new RegExp(`\\b${name}\\.(\\w+)`, 'g'))];
    return used.filter(([, className]) => !defined.has(className)).map(([use]) => `${file}: ${use}`);
  });
}

it('has a rule for every class that a component takes from a style sheet', () => {
  const files = readdirSync('src', { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.tsx'));
  // Windows lists paths with backslashes, which `posix.dirname` does not take as separators.
  expect(files.flatMap((name) => missingClasses(`src/${name.replaceAll('\\', '/')}`))).toEqual([]);
});
