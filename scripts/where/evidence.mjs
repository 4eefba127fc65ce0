import { textsIn } from './functions.mjs';
import { readText } from './read-text.mjs';
import { synonymsOf } from './synonyms.mjs';
import { stemsOf } from './words.mjs';

const WIDTH = 110;
const indentOf = (line) => line.search(/\S/);

export const short = (text, length) =>
  text.length > length ? `${text.slice(0, Math.max(text.lastIndexOf(' ', length), length / 2))} …` : text;

/** The body of a function, without its parameters. */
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

/** Whether the file imports this constant: other files may have one of the same name. */
const isImported = (name, path) => new RegExp(`import [^;]*\\b${name}\\b`).test(readText(path));

/** What the names in a line stand for: texts of the screen, and constants. */
function notesTo(line, path, { texts, constants }) {
  const said = textsIn(line, texts).map((text) => `"${short(text, 60)}"`);
  const meant = [...new Set(line.match(/(?<![.'\w])[A-Z][A-Z\d_]+(?!['\w])/g))].flatMap((name) => {
    const values = constants.get(name) ?? [];
    const own = values.filter((other) => other.path === path);
    const [found, ...others] = own.length || !isImported(name, path) ? own : values;
    return found && !others.length ? `${name} = ${found.value}` : [];
  });
  return [...said, ...meant].map((note) => `  // ${note}`).join('');
}

/** A function with no more lines than this is shown whole, any other in one line. */
const FEW = 5;
export const isShort = (found) => bodyOf(found).length <= FEW;
export const showShortly = (found, question, names) =>
  isShort(found) ? showFunction(found, question, { room: FEW, ...names }) : [showBriefly(found)];

/** Shows a function with its own lines, so that the reader need not open the file. */
export function showFunction(found, question, { room, ...names }) {
  const [first, ...more] = found.lines;
  if (!more.length) return [showBriefly(found) + (isNumber(found) ? '' : notesTo(first, found.path, names))];
  const lines = bestLines(found, question, room);
  const margin = Math.min(...lines.filter((line) => line !== '…').map(indentOf));
  const own = lines.map((line) =>
    line === '…'
      ? `    ${line}`
      : `    ${short(line.slice(margin), WIDTH)}${notesTo(line, found.path, names)}`,
  );
  return [showBriefly(found), ...own];
}

const CONSTANT = /^(?:export )?const ([A-Z][A-Z\d_]+)(?:: [^=]+)? = ([^/].{0,80}?)(?: as const)?;$/gm;

/** Values that have a name, such as `MAX_TASKS = 15`, by the name: the same one may stand for several. */
export function readConstants(paths) {
  const constants = new Map();
  for (const path of paths.filter((other) => /(?<!\.test)\.(ts|vue)$/.test(other)))
    for (const [, name, value] of readText(path).matchAll(CONSTANT))
      constants.set(name, [...(constants.get(name) ?? []), { path, value }]);
  return constants;
}

const NUMBER = /\b[A-Z][A-Z\d_]+ = -?[\d_.]+\b/;
export const isNumber = ({ lines: [first] }) => NUMBER.test(first);

/** Such as the text of a log; one without a blank may name what is called. */
const SENTENCE = /'[^']* [^']*'/g;

/** The functions that call this one. */
export function callersOf({ name, path, owner, lines: [first] }, functions) {
  if (name.length < 5) return [];
  // If several functions have this name, only callers in the same folder mean this one.
  const isCommon = functions.filter((other) => other.name === name).length > 2;
  const folder = path.slice(0, path.lastIndexOf('/'));
  const isLocal = !owner && !first.startsWith('export ');
  const named = new RegExp(`(?<![\\w$])${name.replaceAll('$', '\\$')}(?![\\w$])`);
  return functions
    .filter((other) => other.name !== name && !other.isClass)
    .filter((other) => !isLocal || other.path === path)
    .filter((other) => !isCommon || other.path.startsWith(folder))
    .filter(({ lines }) =>
      lines.some((line) => line.includes(name) && named.test(line.replace(SENTENCE, ''))),
    )
    .map((caller) => ({
      caller,
      place: caller.path === path ? caller.name : `${caller.name} (${caller.path}:${caller.line})`,
    }));
}

/** Methods of its own, functions whose names aren't too common, and what a template calls. */
const CALLED = /this\.([\w$]+)\(|([\w$]{5,})\(|@[\w-]+="([\w$]+)"/g;
const layerOf = ({ path }) => path.split('/')[0];
/** Whether `other` belongs to the same part, or to a layer that all may use. */
const isWithin = (found, other) =>
  layerOf(other) === 'exts'
    ? other.path.split('/')[1] === found.path.split('/')[1]
    : layerOf(other) === layerOf(found) || !/^(main|sim|dev)$/.test(layerOf(other));

/** Pages send their view model events such as `ConnectOnlineDeviceEvent`, each of which has a function. */
function handlerOf(event, functions) {
  if (!event.endsWith('Event')) return undefined;
  const pattern = new RegExp(`registerEventHandler\\(${event},.*?this\\.(\\w+)\\(`);
  for (const { path, lines } of functions) {
    const [, name] = lines.join('\n').match(pattern) ?? [];
    if (name) return functions.find((other) => other.path === path && other.name === name);
  }
  return undefined;
}

/** The functions that a function calls, if a name shows which one is meant, and the tables of its file that it reads. */
export function calleesOf(found, functions) {
  const names = new Set(
    bodyOf(found).flatMap((line) =>
      [...line.matchAll(CALLED)].flatMap((call) => call.slice(1).filter(Boolean)),
    ),
  );
  const body = bodyOf(found).join('\n');
  const isRead = ({ name, path, owner, isClass, lines }) =>
    path === found.path &&
    !owner &&
    !isClass &&
    lines.length > 1 &&
    /^(export )?const \w+[^(]*[{[(]$/.test(lines[0]) &&
    !names.has(name) &&
    new RegExp(`\\b${name}\\b`).test(body);
  const called = [...names].flatMap((name) => {
    const handler = handlerOf(name, functions);
    if (handler) return [handler];
    const meant = functions.filter((other) => other.name === name && other !== found);
    const near = meant.filter(({ path }) => path === found.path);
    if (near.length) return near.slice(0, 1);
    return meant.length === 1 && isWithin(found, meant[0]) ? meant : [];
  });
  return [...called, ...functions.filter((other) => other !== found && isRead(other))];
}
