/** The browser for tests: CHROMIUM_PATH, or the first one on the PATH. */
export function findChromium(): string | undefined;
