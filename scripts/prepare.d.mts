/** The path of a Chromium named by the setting CHROMIUM_PATH or found on PATH. */
export function findChromium(): string | undefined;
export function findHeadlessChromium(): string | undefined;
export function findFirefox(): string | undefined;
export function buildServer(): Promise<string>;
export function buildClient(): Promise<string>;
