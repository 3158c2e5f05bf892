/** Starts a temporary PostgreSQL; null when this machine has none. */
export function startPostgres(options?: { durable?: boolean }): Promise<{ url: string; stop(): void } | null>;
