/** How many comments of all lists still wait for an answer. */
export function countUnresolvedComments(
  lists: Readonly<Record<string, readonly { is_resolved?: boolean | null }[]>>,
): number {
  return Object.values(lists)
    .flat()
    .filter(({ is_resolved }) => !is_resolved).length;
}
