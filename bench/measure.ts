/** One measured figure beside what it may be at most. */
export interface Figure {
  name: string;
  value: number;
  unit: string;
  /** Absent for a figure that is only reported. */
  budget?: number;
}

/** What an area's file in this folder exports. */
export type Bench = () => Promise<Figure[]>;

/** The median time of some runs in milliseconds, after one that warms up. */
export async function measure(name: string, budget: number, work: () => unknown, runs = 7): Promise<Figure> {
  await work();
  const times: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return { name, value: median(times), unit: 'ms', budget };
}

export function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  const upper = sorted[middle] ?? Number.NaN;
  return sorted.length % 2 === 1 ? upper : ((sorted[middle - 1] ?? upper) + upper) / 2;
}

/** Prints the figures as lines; false when one is over its budget. */
export function report(figures: readonly Figure[]): boolean {
  const width = Math.max(...figures.map((figure) => figure.name.length));
  for (const { name, value, unit, budget } of figures) {
    const verdict = budget === undefined ? '' : `of ${budget}  ${value <= budget ? 'ok' : 'OVER BUDGET'}`;
    console.log(`${name.padEnd(width)}  ${value.toFixed(1).padStart(9)} ${unit}  ${verdict}`);
  }
  return figures.every(({ value, budget }) => budget === undefined || value <= budget);
}
