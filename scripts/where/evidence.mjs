import { countWords, rank } from './rank.mjs';
import { readText } from './read-text.mjs';

/** A comment with the line below it, or without one what a file exports, and numbers with a name: `MAX_TASKS = 15`. */
const NOTE =
  /\/\*\*?([\s\S]*?)\*\/\s*(.*)|((?:^[ \t]*\/\/.*\n)+)\s*(.*)|^(export .*|const [A-Z][A-Z\d_]+ = [^'"\n]*\d.*)/gm;

const plain = (text = '') =>
  text
    .replace(/^\s*(\*|\/\/)/gm, ' ')
    .replace(/\s+/g, ' ')
    .trim();

/** Who asks so wants a number. */
const ASKS_NUMBER = /\bhow (long|often|many|much|far|fast|large|big|small|high|wide|thick|hot|strong)\b/i;
const NUMBER = /[=:] [\d_.]+\b/;

/** The line of a file that fits a question best, else what the file is about: what it exports. */
export function bestLineOf(path, question) {
  const text = readText(path);
  const notes = [...text.matchAll(NOTE)].map((found) => {
    const [, block, belowBlock, lines, belowLines, exported] = found;
    const comment = plain(block ?? lines);
    const code = plain(belowBlock ?? belowLines ?? exported);
    const line = text.slice(0, found.index).split('\n').length;
    return { path, line, text: comment, code, words: countWords([`${comment} ${code}`, 1]) };
  });
  const fitting = rank(notes, question);
  const [best] = fitting;
  const withNumber = fitting.find(({ code, share }) => NUMBER.test(code) && share > best.share / 2);
  const exported = notes.filter(({ code }) => code.startsWith('export '));
  return (
    (ASKS_NUMBER.test(question) && withNumber) ||
    best ||
    exported.find((note) => note.text) ||
    exported[0] || { path, line: 1, text: '', code: '' }
  );
}

/** The line that declares a name, or has it first, with the comment above it. */
function declarationOf({ path, member }) {
  const lines = readText(path).split('\n');
  const declares = new RegExp(`^\\s*([a-z]+ )*${member}\\b(?!.*\\);$)\\W`);
  const declared = lines.findIndex((line) => declares.test(line));
  const at = declared < 0 ? lines.findIndex((line) => line.includes(member)) : declared;
  if (at < 0) return [];
  let first = at;
  while (/^\s*(\/?\*|\/\/)/.test(lines[first - 1] ?? '')) first--;
  const comment = lines.slice(first, at).join(' ');
  return { path, line: at + 1, text: comment.replace(/[/*\s]+/g, ' ').trim(), code: lines[at].trim() };
}

/** What places say themselves, so that the reader need not open them all. */
export const evidenceOf = (places, question) =>
  places.flatMap((place) => (place.member ? declarationOf(place) : bestLineOf(place.path, question)));
