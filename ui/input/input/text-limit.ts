const segmenter = new Intl.Segmenter();

/** What a reader counts as characters: an emoji is one, whatever it is made of. */
export function characters(text: string): string[] {
  return Array.from(segmenter.segment(text), ({ segment }) => segment);
}

/** Shortens a text that was typed or pasted into; what is too much goes just before the caret. */
export function limitText(text: string, max: number, caret = text.length): string {
  if (text.length <= max || characters(text).length <= max) return text;
  const after = characters(text.slice(caret)).slice(0, max);
  const before = characters(text.slice(0, caret)).slice(0, max - after.length);
  return [...before, ...after].join('');
}
