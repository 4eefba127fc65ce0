const segmenter = new Intl.Segmenter();

/** The characters as a reader counts them: an emoji is one, whatever it consists of. */
export function characters(text: string): string[] {
  return Array.from(segmenter.segment(text), ({ segment }) => segment);
}

/** Shortens a text after typing or pasting. The characters right before the caret are removed, as they are the new ones. */
export function limitText(text: string, max: number, caret = text.length): string {
  if (text.length <= max || characters(text).length <= max) return text;
  const after = characters(text.slice(caret)).slice(0, max);
  const before = characters(text.slice(0, caret)).slice(0, max - after.length);
  return [...before, ...after].join('');
}
