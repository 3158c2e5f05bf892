export const LOG_LEVELS = { ERROR: 0, WARN: 1, INFO: 2, DEBUG: 3 } as const;
export type LogLevel = (typeof LOG_LEVELS)[keyof typeof LOG_LEVELS];

/** Writes tagged messages, such as `[PageService] ...`, up to a level. */
export class Logger {
  static error = (...details: unknown[]) => logger.error(...details);
  static warn = (...details: unknown[]) => logger.warn(...details);
  static info = (...details: unknown[]) => logger.info(...details);
  static debug = (...details: unknown[]) => logger.debug(...details);
  static dev = (...details: unknown[]) => logger.dev(...details);

  constructor(public level: LogLevel = LOG_LEVELS.ERROR) {}

  error(...details: unknown[]): void {
    console.error(...details);
  }

  warn(...details: unknown[]): void {
    if (this.level >= LOG_LEVELS.WARN) console.warn(...details);
  }

  info(...details: unknown[]): void {
    if (this.level >= LOG_LEVELS.INFO) console.log(...details);
  }

  debug(...details: unknown[]): void {
    if (this.level >= LOG_LEVELS.DEBUG) console.log(...details);
  }

  /** For a line that is wanted only while debugging: renaming its call to this silences it at every level. */
  dev(..._details: unknown[]): void {}
}

export const logger: Logger = new Logger();
