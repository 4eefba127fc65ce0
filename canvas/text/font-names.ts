/*
 * Splits a full font name into family and subfamily by a list of known endings, and builds a
 * subfamily name from a CSS weight and style.
 */
import type { FontName } from './text-style';

const SUBFAMILIES = [
  'Regular',
  'Regular Italic',
  'Italic',
  'Oblique',
  'Thin',
  'Thin Italic',
  'ExtraLight',
  'Extra Light',
  'ExtraLight Italic',
  'Ultra Light',
  'UltraLight',
  'UltraLight Italic',
  'Light',
  'Light Italic',
  'Light Oblique',
  'Medium',
  'Medium Italic',
  'Medium Oblique',
  'Semibold',
  'SemiBold Italic',
  'Demi',
  'DemiBold',
  'DemiBold Italic',
  'Bold',
  'Bold Italic',
  'Bold Oblique',
  'ExtraBold',
  'ExtraBold Italic',
  'UltraBold',
  'UltraBold Italic',
  'Black',
  'Black Italic',
  'Black Oblique',
  'Heavy',
  'Heavy Italic',
  'Heavy Oblique',
  'ExtraBlack',
  'UltraBlack',
  'Condensed',
  'Condensed Thin',
  'Condensed Light',
  'Condensed Medium',
  'Condensed Bold',
  'Condensed ExtraBold',
  'Condensed Black',
] as const;

/** Splits a name like "Lato Bold Italic". If other words follow the subfamily, the whole name is the family. */
export function splitFontFamily(
  fullName: string | readonly string[],
): Pick<FontName, 'fontFamily' | 'fontSubfamily'> {
  const name = (typeof fullName === 'string' ? fullName : (fullName[0] ?? '')).trim();
  let found = '';
  for (const subfamily of SUBFAMILIES) {
    // The longest match wins: "Lato Bold Italic" contains "Italic", "Bold" and "Bold Italic", and
    // only the last leaves "Lato" as the family. Upper and lower case must match.
    if (subfamily.length > found.length && name.includes(subfamily)) found = subfamily;
  }
  if (!found || !name.endsWith(found)) return { fontFamily: name, fontSubfamily: '' };
  return { fontFamily: name.replace(found, '').trim(), fontSubfamily: found };
}

export function converStyleToSubFamily(fontWeight?: number | string, fontStyle?: string): string {
  // Only 700 and 200 have a name here. Thus 700 with italic gives "Bold Italic", 400 with italic
  // gives "Italic", and 400 alone falls back to "Regular".
  const weight = { 700: 'Bold', 200: 'Thin' }[Number(fontWeight)] ?? '';
  return `${weight} ${fontStyle === 'italic' ? 'Italic' : ''}`.trim() || 'Regular';
}
