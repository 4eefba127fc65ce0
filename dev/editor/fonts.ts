import latinRanges from '@fontsource/noto-sans/unicode.json';
import scRanges from '@fontsource/noto-sans-sc/unicode.json';
import { type FontFile, FontProvider, type FontSource } from '@/canvas/text/font-provider';

// Free fonts, for this page only: the app brings its own.
const urls = import.meta.glob<string>(
  [
    '/node_modules/@fontsource/noto-sans/files/*-{400,700}-normal.woff',
    '/node_modules/@fontsource/noto-sans-sc/files/noto-sans-sc-*-{400,700}-normal.woff',
  ],
  { query: '?url', import: 'default', eager: true, exhaustive: true },
);

/** One file for each range of characters: a Chinese font has a hundred files, of which a text needs only a few. */
function filesOf(name: string, ranges: Record<string, string>, weight: number): FontFile[] {
  return Object.entries(ranges).flatMap(([subset, unicodeRange]) => {
    const file = `${name}-${subset.replace(/[[\]]/g, '')}-${weight}-normal.woff`;
    const url = urls[`/node_modules/@fontsource/${name}/files/${file}`];
    return url ? [{ url, unicodeRange }] : [];
  });
}

function notoSans(weight: number): FontFile[] {
  const { latin, ...others } = latinRanges;
  return [
    ...filesOf('noto-sans', { latin }, weight),
    ...filesOf('noto-sans', others, weight),
    ...filesOf('noto-sans-sc', scRanges, weight),
  ];
}

const LATE = '?late';
const FONTS: FontSource[] = [
  { fontFamily: 'Noto Sans', fontSubfamily: 'Regular', files: notoSans(400) },
  { fontFamily: 'Noto Sans', fontSubfamily: 'Bold', files: notoSans(700) },
  // Stands in for the default font, which the page doesn't have.
  { fontFamily: 'Lato', fontSubfamily: 'Regular', files: notoSans(400) },
  {
    fontFamily: 'Late Sans',
    fontSubfamily: 'Regular',
    files: notoSans(700).map((file) => ({ ...file, url: `${file.url}${LATE}` })),
  },
];

/** The last font doesn't exist. */
export const FONT_CHOICES = ['Noto Sans Regular', 'Noto Sans Bold', 'Late Sans Regular', 'Lost Sans Regular'];

const LATE_MS = 3000;

export function installFonts(): void {
  new FontProvider(FONTS, async (url) => {
    if (url.endsWith(LATE)) await new Promise((resolve) => setTimeout(resolve, LATE_MS));
    return (await fetch(url.replace(LATE, ''))).arrayBuffer();
  }).install();
}
