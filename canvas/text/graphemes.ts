const LINE_BREAK = /\r\n|\r|\n/;

export function splitTextToLines(text: string): string[] {
  return text.split(LINE_BREAK);
}

/** Placing, measuring and bending a text all split the same lines, at every key. */
const MOST_KEPT = 200;
const kept = new Map<string, readonly string[]>();
const segmenter = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

/** The signs as a reader counts them: with their accents, emoji as one. */
export function splitGraphemes(text: unknown): readonly string[] {
  if (typeof text !== 'string' || text === '') return [];
  let signs = kept.get(text);
  if (!signs) {
    signs = Array.from(segmenter.segment(text), ({ segment }) => segment);
    if (kept.size >= MOST_KEPT) kept.delete(kept.keys().next().value!);
    kept.set(text, signs);
  }
  return signs;
}
