import { readFileSync } from 'node:fs';
import { FontProvider } from '../text/font-provider';

const PACKAGES = new URL('../../node_modules/@fontsource/', import.meta.url);
const file = (name: string, subset: string, unicodeRange?: string) => ({
  url: `${name}/files/${name}-${subset}-400-normal.woff`,
  unicodeRange,
});

/**
 * A font with Latin and a few Chinese signs, and a name for a stroke font; "Late" waits until it is told to load, "Far" fails
 * at first.
 */
export function createTestFonts() {
  let letGo = () => {};
  const late = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  let failures = 1;
  const files = [
    file('noto-sans', 'latin', 'U+0000-00FF'),
    file('noto-sans', 'vietnamese', 'U+0303'),
    file('noto-sans-sc', '119', 'U+4E00-9FFF'),
    file('noto-sans-sc', '5', 'U+1F170-1F19A'),
  ];
  const provider = new FontProvider(
    [
      { fontFamily: 'Noto', fontSubfamily: 'Regular', files },
      { fontFamily: 'Stroke', fontSubfamily: 'Regular', files: files.slice(0, 1), isSingleLine: true },
      { fontFamily: 'Late', fontSubfamily: 'Regular', files: [{ url: `late:${files[0]!.url}` }] },
      { fontFamily: 'Far', fontSubfamily: 'Regular', files: [{ url: `far:${files[0]!.url}` }] },
    ],
    async (url) => {
      if (url.startsWith('late:')) await late;
      if (url.startsWith('far:') && failures-- > 0) throw new Error('no network');
      return new Uint8Array(readFileSync(new URL(url.replace(/^\w+:/, ''), PACKAGES))).buffer;
    },
  );
  return {
    install: () => provider.install(),
    letGo,
    /** Loads the signs, so that texts are shown at once. */
    load: (text: string, fontFamily = 'Noto') =>
      provider.preload([text], {
        fontFamily,
        fontSubfamily: 'Regular',
        fontSource: 'build-in',
        isUppercase: false,
      }),
  };
}
