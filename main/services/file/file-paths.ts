import { getAppDataPath } from '../../bridge/app-home';

/** The app data folder with a "/" at its end; empty until the folder is known. */
export function getHomePath(): string {
  const folder = getAppDataPath();
  return folder && `${folder}/`;
}

/** Puts exactly one "/" between the two, unless `path` brings several of its own. */
export function joinPath(base: string, path: string): string {
  return `${base.endsWith('/') ? base : `${base}/`}${path.replace(/^\//, '')}`;
}

/** A path that is already inside of the app data folder stays as it is. */
export function placeInAppFolder(path: string): string {
  const folder = getAppDataPath();
  return path.includes(folder) ? path : `${folder}/${path}`;
}

/** The app data folder and the path as it comes, with no separator added. */
export const toHomePath = (path: string): string => getHomePath() + path;
