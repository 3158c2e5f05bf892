/**
 * Which of the rows in sight is to stay in its place on the screen when their order changes: the first one that still has
 * the same row below it. One that moves elsewhere by itself would take the whole view along.
 */
export function findRowToHold(idsInSight: readonly string[], nextIds: readonly string[]): string | undefined {
  const places = new Map(nextIds.map((id, index) => [id, index]));
  const staying = idsInSight.filter((id) => places.has(id));
  const isFollowed = (id: string, index: number) => {
    const below = staying[index + 1];
    return below !== undefined && places.get(below) === (places.get(id) ?? 0) + 1;
  };
  return staying.find(isFollowed) ?? staying[0];
}
