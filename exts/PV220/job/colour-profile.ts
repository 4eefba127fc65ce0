import { isSafePathPart } from '@/common/ids';
import type { Logger } from '@/common/log';
import { filesOf } from '../../printer-core/phone';
import { sharedFolders } from '../model/files';
import { FALLBACK_PROFILE, legacyIccName, uvIccProfiles } from '../model/icc-profiles';
import type { UvPrinter } from '../uv-printer';
import { isFilmMode, isHighDrop, type UvPrintSettings } from './print-settings';

const HIGH = '-high.icm';

/** The printer's profile: the project's own one, else the first that fits resolution, mode and inks. */
export function getIccName(settings: UvPrintSettings): string {
  const { optionalIccFileName: chosen, dpiAndPassNum, mode, inkSavingMode = '' } = settings;
  // The name comes from the project and is used in a path, so it must be safe.
  if (chosen && chosen !== 'default' && isSafePathPart(chosen)) return legacyIccName(chosen);
  const isHigh = isHighDrop(settings);
  const resolution = dpiAndPassNum?.replaceAll('_', 'x');
  const kind = isFilmMode(mode) ? 'dtg' : 'uv';
  const inks = isHigh ? 'cmyk-high' : inkSavingMode;
  const key = resolution ? `${resolution}-${kind}-${inks}` : '';
  return uvIccProfiles.find((name) => name.includes(key)) ?? FALLBACK_PROFILE;
}

export const iccSandboxDir = ({ basePath, appDataPath }: UvPrinter): string => {
  const base = basePath || appDataPath;
  return base ? `${base}/${sharedFolders.icc}` : '';
};

/** Profiles for large drops reach the phone later than the app. Without the file, the usual profile is used. */
export async function resolveIccName(ext: UvPrinter, logger: Logger): Promise<string> {
  const name = getIccName(ext.currentModeData);
  if (!name.endsWith(HIGH)) return name;
  const folder = iccSandboxDir(ext);
  const isThere = await filesOf(ext)
    .exists(`${folder}/${name}`)
    .catch((error) => {
      logger.warn('step:exists.failed', name, error);
      return false;
    });
  if (isThere) {
    logger.log('step:highDrop.hit', name);
    return name;
  }
  const usual = name.replace(HIGH, '.icm');
  const fallback = uvIccProfiles.includes(usual) ? usual : FALLBACK_PROFILE;
  logger.warn('高落差打印已开，但沙盒里没有对应的高落差 ICC，回落普通档', name, folder, fallback);
  return fallback;
}
