import { textsIn } from './functions.mjs';
import { synonymsOf } from './synonyms.mjs';
import { stemsOf } from './words.mjs';

const WIDTH = 110;
const indentOf = (line) => line.search(/\S/);

export const short = (text, length) =>
  text.length > length ? `${text.slice(0, Math.max(text.lastIndexOf(' ', length), length / 2))} …` : text;

/** What stands between the first line of a function and its last one, without the list of what it is given. */
function bodyOf({ lines }) {
  const indent = indentOf(lines[0]);
  const begin = lines.findIndex((line) => indentOf(line) === indent && /([{[]|=> \(|=>|=)$/.test(line));
  const body = lines.slice(begin + 1).filter((line) => line.trim());
  return indentOf(body.at(-1) ?? '') === indent ? body.slice(0, -1) : body;
}

/** How many lines at the beginning are always shown: there it is often decided whether the rest matters. */
const OPENING = 2;

/** The lines of a function that fit a question best, as far as there is room for them. */
function bestLines(found, question, room) {
  const body = bodyOf(found);
  if (body.length <= room + OPENING) return body;
  const asked = new Set(stemsOf(question).flatMap(synonymsOf));
  const fits = body.map((line) => new Set(stemsOf(line).filter((stem) => asked.has(stem))).size);
  const fitFrom = (first) => fits.slice(first, first + room).reduce((sum, fit) => sum + fit, 0);
  const firsts = body.slice(0, body.length - room + 1).map((_, first) => first);
  const best = firsts.reduce((one, other) => (fitFrom(other) > fitFrom(one) ? other : one), 0);
  const opening = body.slice(0, Math.min(best, OPENING));
  const shown = body.slice(best, best + room);
  return [
    ...opening,
    ...(best > OPENING ? ['…'] : []),
    ...shown,
    ...(best + room < body.length ? ['…'] : []),
  ];
}

export const placeOf = ({ path, line, name }) => `${name} ${path}:${line}`.trim();

/** A function in one line: its place, how it begins, and what its comment says. */
export const showBriefly = ({ path, line, comment, lines }) =>
  `${path}:${line}  ${short(lines[0].trim(), WIDTH)}${comment && `  // ${short(comment, 200)}`}`;

/** What the names in a line stand for: texts of the screen, and numbers. */
function notesTo(line, { texts, numbers }) {
  const said = textsIn(line, texts).map((text) => `"${short(text, 60)}"`);
  const meant = (line.match(/\b[A-Z][A-Z\d_]+\b/g) ?? []).flatMap((name) => numbers.get(name) ?? []);
  return [...said, ...meant].map((note) => `  // ${note}`).join('');
}

/** With its own lines, so that the reader need not open the file. */
export function showFunction(found, question, { room, ...names }) {
  const [first, ...more] = found.lines;
  if (!more.length) return [showBriefly(found) + (isNumber(found) ? '' : notesTo(first, names))];
  const lines = bestLines(found, question, room);
  const margin = Math.min(...lines.filter((line) => line !== '…').map(indentOf));
  const own = lines.map((line) =>
    line === '…' ? `    ${line}` : `    ${short(line.slice(margin), WIDTH)}${notesTo(line, names)}`,
  );
  return [showBriefly(found), ...own];
}

const NUMBER = /\b[A-Z][A-Z\d_]+ = -?[\d_.]+\b/;

/** Numbers that have a name, such as `MAX_TASKS = 15`, by the name: the same one may stand for several. */
export function numbersOf(functions) {
  const numbers = new Map();
  for (const { name, lines } of functions) {
    const [number] = lines[0].match(NUMBER) ?? [];
    if (number) numbers.set(name, numbers.has(name) ? [] : [number]);
  }
  return numbers;
}
export const isNumber = ({ lines: [first] }) => NUMBER.test(first);

/** Who calls a function: nothing for a name that several have. */
export function callersOf({ name, path, owner, lines: [first] }, functions) {
  if (name.length < 5 || functions.filter((other) => other.name === name).length > 2) return [];
  const isLocal = !owner && !first.startsWith('export ');
  const named = new RegExp(`(?<![\\w$])${name.replaceAll('$', '\\$')}(?![\\w$])`);
  return functions
    .filter((other) => other.name !== name && !other.isClass)
    .filter((other) => !isLocal || other.path === path)
    .filter(({ lines }) => lines.some((line) => line.includes(name) && named.test(line)))
    .map((caller) => (caller.path === path ? caller.name : `${caller.name} (${caller.path}:${caller.line})`));
}
