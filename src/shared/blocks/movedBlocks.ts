import type { EditorBlock } from '../records';
import { sameIds } from './blockIdentity';

type Blocks = readonly EditorBlock[];

type Groups = Map<string, EditorBlock[]>;

/** The blocks that `isShared`, in their order, each with those below it that are not; first those above all of them. */
export function groupBlocks(
  blocks: Blocks,
  isShared: (name: string) => boolean,
  nameOf = ({ id }: EditorBlock) => id,
): Groups {
  let group: EditorBlock[] = [];
  const groups = new Map([['', group]]);
  for (const block of blocks) {
    const name = nameOf(block);
    if (isShared(name) && !groups.has(name)) {
      group = [];
      groups.set(name, group);
    }
    group.push(block);
  }
  return groups;
}

/**
 * Three versions of a page, the earlier one first, in one order: that of the side that has moved blocks, ours if both have.
 * Then only the changes in the text are left to be merged. A block that the other side removed, or joined to the one above
 * it, goes back to where it stood, as its words are looked for there.
 */
export function alignMovedBlocks(pages: [Blocks, Blocks, Blocks]): [Blocks, Blocks, Blocks] {
  const [common, ours, theirs] = pages;
  const order = [...new Set(common.map(({ id }) => id))];
  const known = new Set(order);
  const group = (blocks: Blocks) => groupBlocks(blocks, (id) => known.has(id));
  const [own, others] = [group(ours), group(theirs)];
  const idsOf = (groups: Groups, ids = order) => ids.filter((id) => groups.has(id));
  const isMoved = (groups: Groups) => !sameIds(idsOf(groups), [...groups.keys()].slice(1));
  const areMoved = [own, others].map(isMoved);
  if (!areMoved.includes(true)) return pages;

  const shared = order.filter((id) => own.has(id) && others.has(id));
  const isShared = new Set(shared);
  const leader = sameIds(
    shared,
    [...own.keys()].filter((id) => isShared.has(id)),
  )
    ? others
    : own;
  const followers = new Map<string, string[]>([['', []]]);
  let above = '';
  for (const id of order) {
    if (isShared.has(id)) {
      above = id;
      followers.set(id, []);
    } else followers.get(above)?.push(id);
  }
  const aligned = ['', ...[...leader.keys()].filter((id) => isShared.has(id))].flatMap((id) => [
    id,
    ...(followers.get(id) ?? []),
  ]);
  const arrange = (groups: Groups) => aligned.flatMap((id) => groups.get(id) ?? []);
  return [arrange(group(common)), arrange(own), arrange(others)];
}
