/**
 * Which of the rows in sight is to stay in its place on the screen when their order changes: the one that the mouse came to,
 * else the first, if it still has the same row below it. One that moves elsewhere by itself would take the whole view along.
 */
export function findRowToHold(
  idsInSight: readonly string[],
  nextIds: readonly string[],
  aimedId?: string,
): string | undefined {
  const places = new Map(nextIds.map((id, index) => [id, index]));
  const staying = idsInSight.filter((id) => places.has(id));
  const isBeside = (index: number, step: 1 | -1) => {
    const [own, other] = [places.get(staying[index] ?? ''), places.get(staying[index + step] ?? '')];
    return own !== undefined && other === own + step;
  };
  const aimed = staying.indexOf(aimedId ?? '');
  const isAimed = isBeside(aimed, 1) || isBeside(aimed, -1);
  const held = isAimed ? aimedId : (staying.find((_, index) => isBeside(index, 1)) ?? staying[0]);
  const above = held === undefined ? undefined : nextIds[(places.get(held) ?? 0) - 1];
  // A row that was moved up to it would be pushed out of sight.
  return above !== undefined && idsInSight.indexOf(above) > idsInSight.indexOf(held ?? '') ? undefined : held;
}
