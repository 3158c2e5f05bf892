/**
 * Which of the rows in sight is to stay in its place on the screen when their order changes: the one that the mouse is on,
 * else the first, if it still has the same row below it. One that moves elsewhere by itself would take the whole view along.
 */
export function findRowToHold(
  idsInSight: readonly string[],
  nextIds: readonly string[],
  aimedId?: string,
): string | undefined {
  const places = new Map(nextIds.map((id, index) => [id, index]));
  const staying = idsInSight.filter((id) => places.has(id));
  const isFollowed = (id: string, index: number) => {
    const below = staying[index + 1];
    return below !== undefined && places.get(below) === (places.get(id) ?? 0) + 1;
  };
  const aimed = staying.indexOf(aimedId ?? '');
  if (aimedId && aimed >= 0 && isFollowed(aimedId, aimed)) return aimedId;
  const held = staying.find(isFollowed) ?? staying[0];
  const above = held === undefined ? undefined : nextIds[(places.get(held) ?? 0) - 1];
  // A row that was moved up to it would be pushed out of sight.
  return above !== undefined && idsInSight.indexOf(above) > idsInSight.indexOf(held ?? '') ? undefined : held;
}
