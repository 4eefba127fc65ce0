declare global {
  var appDataPath: string | undefined;
}

/** The folder that the phone gives the app for its data, without a "/" at its end; empty until it is known. */
export function getAppDataPath(): string {
  return (globalThis.appDataPath || globalThis.LinkNative?.getAPPHomePath() || '').replace(/\/+$/, '');
}

/** Keeps the native answer; every path of the page is built on this one value. */
export function setAppDataPath(path: string): void {
  globalThis.appDataPath = path.replace(/\/+$/, '');
}

/** The full path of a file in the app data folder. */
export function toAppPath(path: string): string {
  return `${getAppDataPath()}/${path.replace(/^\//, '')}`;
}
