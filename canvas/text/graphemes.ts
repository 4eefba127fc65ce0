const LINE_BREAK = /\r\n|\r|\n/;

export function splitTextToLines(text: string): string[] {
  return text.split(LINE_BREAK);
}

/** How many results are kept. Placing, measuring and bending a text all split the same lines, after every key. */
const MOST_KEPT = 200;

function keepResults(split: (text: string) => readonly string[]) {
  const kept = new Map<string, readonly string[]>();
  return (text: string): readonly string[] => {
    let parts = kept.get(text);
    if (!parts) {
      parts = split(text);
      if (kept.size >= MOST_KEPT) kept.delete(kept.keys().next().value!);
      kept.set(text, parts);
    }
    return parts;
  };
}

const MARK = String.raw`[\u0300-\u036f\ufe20-\ufe23\u20d0-\u20f0]`;
const TONE = String.raw`[\u{1f3fb}-\u{1f3ff}]`;
const FLAG = String.raw`[\u{1f1e6}-\u{1f1ff}]{2}`;
const LOOK = String.raw`[\ufe0e\ufe0f]?(?:${MARK}|${TONE})?`;
const SIGN = new RegExp(
  String.raw`${TONE}(?=${TONE})|(?:[\0-\uffff]${MARK}?|${FLAG}|[^])${LOOK}(?:\u200d(?:${FLAG}|[^])${LOOK})*`,
  'gu',
);

const splitSigns = keepResults((text) => text.match(SIGN) ?? []);

/**
 * Splits a text into the signs of the font data, also those of saved designs: letters with their accents, and whole emoji.
 * The vowel signs of Thai, Hindi, Hebrew or Arabic are separate signs.
 */
export function splitGraphemes(text: unknown): readonly string[] {
  return typeof text === 'string' ? splitSigns(text) : [];
}

const segmenter = new Intl.Segmenter();

/** Splits a text into letters as readers see them, including all vowel signs. */
export const splitLetters = keepResults((text) =>
  Array.from(segmenter.segment(text), ({ segment }) => segment),
);

/** The end of the letter that contains the index. The caret can't be placed between a letter and its vowel signs. */
export function endOfLetter(text: string, index: number): number {
  const letter = segmenter.segment(text).containing(index);
  return letter && letter.index < index ? letter.index + letter.segment.length : index;
}
