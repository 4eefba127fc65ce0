/**
 * Cuts a text into parts in one pass from left to right, where `index` counts only the clickable
 * ones. "[terms] | [policy]" gives clickable 0, a space, a separator, a space and clickable 1.
 */
export type TextPart =
  | { kind: 'normal'; text: string }
  | { kind: 'separator' }
  | { kind: 'clickable'; text: string; index: number };

/** Splits a text such as "I agree to [terms] | [policy]" into plain and clickable parts. */
export function parseClickableText(text: string): TextPart[] {
  const parts: TextPart[] = [];
  let clickable = 0;
  let position = 0;
  while (position < text.length) {
    const offset = text.slice(position).search(/[[|]/);
    const next = offset < 0 ? text.length : position + offset;
    if (next > position) parts.push({ kind: 'normal', text: text.slice(position, next) });
    if (next === text.length) break;
    if (text[next] === '|') {
      parts.push({ kind: 'separator' });
      position = next + 1;
      continue;
    }
    // Without a closing bracket the rest stays normal text, including the bracket and any "|"
    // after it.
    const end = text.indexOf(']', next);
    if (end < 0) {
      parts.push({ kind: 'normal', text: text.slice(next) });
      break;
    }
    parts.push({ kind: 'clickable', text: text.slice(next + 1, end), index: clickable++ });
    position = end + 1;
  }
  return parts;
}
