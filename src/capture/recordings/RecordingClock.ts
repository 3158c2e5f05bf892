/** The time recorded, without pauses. It reads the clock instead of counting ticks, which hidden tabs slow down. */
export class RecordingClock {
  readonly startedAt = new Date();
  private finishedMs = 0;
  private runningSince: number | null = null;
  private ticker: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly onTick: (wholeSeconds: number) => void) {}

  get seconds(): number {
    return (this.finishedMs + (this.runningSince === null ? 0 : Date.now() - this.runningSince)) / 1000;
  }

  run(): void {
    if (this.runningSince !== null) return;
    this.runningSince = Date.now();
    this.ticker = setInterval(() => this.onTick(Math.floor(this.seconds)), 250);
  }

  pause(): void {
    this.finishedMs = this.seconds * 1000;
    this.runningSince = null;
    clearInterval(this.ticker);
  }
}
