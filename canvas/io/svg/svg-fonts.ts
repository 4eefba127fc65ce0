import { fontHooks } from '../../text/font-hooks';
import type { FontName, TextStyle } from '../../text/text-style';
import { mmToPT, SPACING_UNIT } from '../../text/units';
import { defaultTextStyle } from '../../vocab/defaults';

/** CSS pixels for each unit. */
const PX_PER_UNIT: Readonly<Record<string, number>> = {
  px: 1,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
  in: 96,
  pt: 96 / 72,
  pc: 16,
};

const ALIGN_OF_ANCHOR: Readonly<Record<string, string>> = { start: 'left', middle: 'center', end: 'right' };
/** The `text-anchor` of a line that runs from right to left, in terms of left to right. */
const FROM_THE_RIGHT: Readonly<Record<string, string>> = { start: 'end', middle: 'middle', end: 'start' };

const isUppercase = ({ textTransform }: CSSStyleDeclaration) => textTransform === 'uppercase';

/**
 * The length in points. One pixel of a drawing is a millimetre on the canvas. Lengths with other units keep their real size.
 */
export function cssLengthToPt(text: string): number | undefined {
  const [, value, unit = ''] = /^([-+.\de]*\d\.?)([a-z%]*)$/i.exec(text.trim()) ?? [];
  if (value === undefined) return undefined;
  const factor = PX_PER_UNIT[unit.toLowerCase()];
  return factor === undefined ? Number(value) : mmToPT(Number(value) * factor);
}

/** The font for texts whose own font the host can't match. */
function defaultFont(): FontName {
  const { fontFamily, fontSubfamily, fontSource } = defaultTextStyle;
  return { fontFamily, fontSubfamily, fontSource };
}

/** The font, size and alignment for the text display of an element. */
export function readTextStyle(element: Element): Partial<TextStyle> {
  const style = getComputedStyle(element);
  const fontSize = cssLengthToPt(style.scrollMarginTop || style.fontSize) ?? defaultTextStyle.fontSize;
  const anchor = style.direction === 'rtl' ? FROM_THE_RIGHT[style.textAnchor] : style.textAnchor;
  const spacing = style.letterSpacing === 'normal' ? 0 : (cssLengthToPt(style.letterSpacing) ?? 0);
  return {
    align: (ALIGN_OF_ANCHOR[anchor ?? ''] ?? defaultTextStyle.align) as TextStyle['align'],
    letterSpacing: fontSize > 0 ? spacing / fontSize / SPACING_UNIT : defaultTextStyle.letterSpacing,
    fontSize,
    isUppercase: isUppercase(style),
    ...(fontHooks.fuzzyMatchFontByCssStyle(style) ?? defaultFont()),
  };
}

/**
 * Loads the fonts of a drawing's texts, as without them the start of a text isn't known. Returns all font families that the
 * drawing asks for. The drawing has to be part of a page.
 */
export async function preloadSvgFonts(svg: SVGSVGElement): Promise<{ lossFonts: Set<string> }> {
  const lossFonts = new Set<string>();
  for (const { parent, text } of iterateSvgTextNodes(svg)) {
    const style = getComputedStyle(parent);
    lossFonts.add(style.fontFamily.replace(/["']/g, ''));
    const match = fontHooks.fuzzyMatchFontByCssStyle(style);
    try {
      await fontHooks.preloadFontAndGlyphs([text], {
        ...(match ?? defaultFont()),
        isUppercase: isUppercase(style),
      });
    } catch (error) {
      if (match) throw error;
    }
  }
  return { lossFonts };
}

/** The visible runs of text, in reading order. */
function* iterateSvgTextNodes(svg: SVGSVGElement): Generator<{ parent: Element; text: string }> {
  const nodes = document.createTreeWalker(svg, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const { parentElement: parent, textContent } = nodes.currentNode;
    const text = (textContent ?? '').replace(/\s+/g, ' ');
    if (parent?.closest('text') && text.trim()) yield { parent, text };
  }
}
