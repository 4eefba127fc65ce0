import { ownEntry } from '@/common/records';
import type { ValueOf } from '@/common/value-set';

/** The resolution across and along the film in dots an inch, and the number of passes. */
export const DpiMode = {
  DPI3: '720_600_4',
  DPI4: '720_900_6',
  DPI5: '720_1200_8',
  DPI6: '720_1800_12',
} as const;
export type DpiMode = ValueOf<typeof DpiMode>;

export const BASE_PROFILE = 'AdobeRGB1998.icc';
/** Means the profile that belongs to the resolution. */
export const DEFAULT_PROFILE = 'default';

const PREFIX = 'Lisko-';

/** The profile of each resolution. */
export const filmIccByDpi: Readonly<Record<string, string>> = {
  '720_600_4': `${PREFIX}720x600.icm`,
  '720_900_6': `${PREFIX}720x900.icm`,
  '720_1200_8': `${PREFIX}720x1200.icm`,
  '720_1800_12': `${PREFIX}720x1800.icm`,
  [BASE_PROFILE]: BASE_PROFILE,
};

interface ProfileChoice {
  optionalIccFileName?: unknown;
  dpiAndPassNum?: unknown;
}

/** An empty text if there is no profile for the resolution. */
export function chooseProfile({ optionalIccFileName, dpiAndPassNum }: ProfileChoice): string {
  if (optionalIccFileName !== DEFAULT_PROFILE) return String(optionalIccFileName ?? '');
  return ownEntry(filmIccByDpi, String(dpiAndPassNum)) ?? '';
}

/** Printers know the profiles by their bare names. */
export const printerProfileName = (name: string) =>
  name.startsWith(PREFIX) ? name.slice(PREFIX.length) : name;
