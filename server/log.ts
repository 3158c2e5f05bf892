export interface Log {
  info(message: string, details?: Record<string, unknown>): void;
  warn(message: string, details?: Record<string, unknown>): void;
  error(message: string, error?: unknown): void;
}

export const consoleLog: Log = {
  info: (message, details) => console.log(message, ...(details ? [details] : [])),
  warn: (message, details) => console.warn(message, ...(details ? [details] : [])),
  error: (message, error) => console.error(message, ...(error === undefined ? [] : [error])),
};

export const silentLog: Log = { info: () => {}, warn: () => {}, error: () => {} };
