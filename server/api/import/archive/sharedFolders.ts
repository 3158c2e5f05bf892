/** Siblings with the same title can share one folder. What they say tells whose child each file in it is. */
import Papa from 'papaparse';
import { readTextOrNull } from '../pageFiles';
import { titleKey } from './titleKey';
import type { ZipEntry } from './zip';

interface Sibling {
  page?: ZipEntry;
  csv?: ZipEntry;
}

/** A page names its children by their ids, a CSV its rows by their titles. */
export function findOwners<Item extends Sibling>(siblings: readonly Item[]) {
  const byId = new Map<string, Item>();
  const byTitle = new Map<string, Item>();
  for (const item of siblings) {
    const [page, csv] = [item.page, item.csv].map((entry) => (entry && readTextOrNull(entry)) ?? '');
    for (const [id] of page?.matchAll(/[0-9a-f]{32}(?=(?:_all)?\.)/g) ?? []) byId.set(id, item);
    for (const [title = ''] of Papa.parse<string[]>(csv ?? '', { delimiter: ',', skipEmptyLines: true }).data) {
      byTitle.set(titleKey(title), item);
    }
  }
  return ({ id, name }: { id: string; name: string }) => byId.get(id) ?? byTitle.get(titleKey(name));
}
