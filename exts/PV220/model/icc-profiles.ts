export const uvIccProfiles: readonly string[] = [
  '720x1440-uv-cmyk.icm',
  '720x1440-uv-k.icm',
  '720x540-uv-cmyk.icm',
  '720x540-uv-k.icm',
  '720x720-uv-cmyk.icm',
  '720x720-uv-k.icm',
  '720x1440-dtg-cmyk.icm',
  '720x1440-dtg-k.icm',
  '720x540-dtg-cmyk.icm',
  '720x540-dtg-k.icm',
  '720x720-dtg-cmyk.icm',
  '720x720-dtg-k.icm',
  '720x540-uv-cmyk-high.icm',
  '720x720-uv-cmyk-high.icm',
  '720x1440-uv-cmyk-high.icm',
];

/** Used when no profile fits the print. */
export const FALLBACK_PROFILE = 'Chart-1200-black-j3-0.4-128-20240719.icm';

/** Projects of older apps name some profiles without "uv". */
export const legacyIccName = (name: string): string =>
  name.replace(/^(720x(?:540|720|1440))-(k|cmyk)\.icm$/, '$1-uv-$2.icm');
