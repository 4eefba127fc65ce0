import { getAppDataPath } from '../../bridge/app-home';

/** The app data folder with a "/" at its end; empty until the folder is known. */
export function getHomePath(): string {
  const folder = getAppDataPath();
  return folder && `${folder}/`;
}

/** Joins the two with one "/", unless `path` begins with several. */
export function joinPath(base: string, path: string): string {
  return `${base.endsWith('/') ? base : `${base}/`}${path.replace(/^\//, '')}`;
}

/** Adds the app data folder, unless the path already contains it. */
export function placeInAppFolder(path: string): string {
  const folder = getAppDataPath();
  return path.includes(folder) ? path : `${folder}/${path}`;
}

/** The app data folder followed by the unchanged path, without an extra separator. */
export const toHomePath = (path: string): string => getHomePath() + path;
