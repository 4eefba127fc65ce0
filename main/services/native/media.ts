/*
 * Declares the calls for fonts and for image files, with limits of 15 or 20 seconds.
 */
import { gLinkGlobal } from '../../bridge/platform';
import { call, nativeClient } from '../native-client';

export const FontClient = nativeClient(
  'xfont',
  {
    getFontPaths: call(15_000, {
      params: () => (gLinkGlobal.gLinkIsAndroid ? [] : [gLinkGlobal.gLinkFetchHost]),
    }),
    getT7kCustomFonts: call<(path: string) => unknown>(20_000),
    getAllFontsInfo: call<(path: string) => unknown>(20_000),
  },
  { events: 'ignore' },
);

export interface OptimizedImage {
  /** The optimised copy. */
  tmpPath: string;
  meta: unknown;
}

export const ImageClient = nativeClient('ximage', {
  imageDel: call<(path: string) => unknown>(15_000),
  imageOptimize: call<(path: string, size?: number) => OptimizedImage>(15_000, {
    // The list has two entries even without a size: 'a.png' is sent as ['a.png', 0].
    params: (path, size = 0) => [path, size],
  }),
});
