import { countWords } from './rank.mjs';
import { readText } from './read-text.mjs';
import { machinesIn } from './words.mjs';

/** What the words of a function are worth by where they stand. */
const WORTH = { code: 1.5, comment: 3, name: 5, owner: 1, path: 2, shownTexts: 1, asked: 5, askedOfFile: 1 };
/** The beginning of a long table or a class tells what it is about. */
const MOST_LINES = 80;
const MOST_OF_CLASS = 12;

const DECLARED = /^(?:export |default |abstract |async |function |class |const |let )+\*?([\w$]+)/;
/** Members of classes and tables, and functions and tables within a function. */
const MEMBER =
  /^ {2}(?:(?:private|protected|static|override|readonly|async|get|set) )*#?([A-Za-z_$][\w$]*)(?:\(|<|: | = )/;
const INNER = /^ {2}(?:async )?(?:function ([\w$]+)|const ([\w$]+)(?: = (?:\w+\()?(?:async )?\(|: .+ = \{$))/;
/** Code that runs by itself when something changes: it is called by what it waits for. */
const REACTS = /^ {0,2}(?:watch|watchEffect|observeEffect|on[A-Z]\w+|useEventListener)\(/;
const AWAITED = /(?:uiEffect|props|\w+Info)\.(\w+)/;
const BEGINS_CODE = /\bfunction\b|=> \{$|=>$|= (async )?\($|\[$/;
const TYPE = /^(export |declare )*(interface|type|global) /;
const NO_NAME = /^(if|for|while|switch|return|catch|await|else|function|constructor)$/;

const indentOf = (line) => line.search(/\S/);
const isComment = (line = '') => /^\s*(\/?\*|\/\/)/.test(line);
const isClosing = (line) => /^\s*[)}\]]/.test(line);

/** The last line of what begins at a line: all that is indented further, and the brackets that close it. */
function endOf(lines, first) {
  const indent = indentOf(lines[first]);
  let last = first;
  for (let at = first + 1; at < lines.length; at++) {
    if (!lines[at].trim()) continue;
    const isWithin = indentOf(lines[at]) > indent;
    if (!isWithin && !(indentOf(lines[at]) === indent && isClosing(lines[at]))) break;
    last = at;
    if (!isWithin && !/([{([]|=>)$/.test(lines[at])) break;
  }
  return last;
}

/** The functions, classes, tables and values of a file, each with its comment and its own lines. */
function functionsOf(path) {
  const lines = readText(path).split('\n');
  if (path.endsWith('.css')) return [{ path, name: '', owner: '', line: 1, comment: '', lines }];
  const found = [];
  let owner = '';
  let isInCode = false;
  for (let at = 0; at < lines.length && !lines[at].startsWith('</script'); at++) {
    if (TYPE.test(lines[at])) at = endOf(lines, at) + 1;
    const [, declared] = lines[at]?.match(DECLARED) ?? [];
    const [, member, inner] = lines[at]?.match(isInCode ? INNER : MEMBER) ?? [];
    const isReaction = REACTS.test(lines[at] ?? '');
    const own = lines.slice(at, isReaction || declared || member || inner ? endOf(lines, at) + 1 : at);
    const name = isReaction ? (own.join(' ').match(AWAITED)?.[1] ?? 'watch') : (declared ?? member ?? inner);
    if (!name || NO_NAME.test(name)) continue;
    if (declared) owner = '';
    let first = at;
    while (isComment(lines[first - 1])) first--;
    const comment = lines
      .slice(first, at)
      .join(' ')
      .replace(/[/*\s]+/g, ' ')
      .trim();
    found.push({ path, name, owner, line: at + 1, comment, lines: own, isClass: /\bclass /.test(lines[at]) });
    if (!declared) continue;
    owner = name;
    isInCode = BEGINS_CODE.test(lines[at]);
  }
  // What a component shows.
  const template = lines.findIndex((line) => line.startsWith('<template'));
  if (template >= 0) {
    const name = path.match(/([\w-]+)\.vue$/)?.[1] ?? '';
    const shown = lines.slice(template, endOf(lines, template) + 1);
    found.push({ path, name, owner: '', line: template + 1, comment: '', lines: shown });
  }
  // A mere field decides nothing.
  return found.filter(
    ({ lines: [first, ...more] }) => more.length || /[=:] (-?[\d_.]+|true|false)|=>|\(/.test(first),
  );
}

/** All functions, with the words by which they are found. `texts` are those of the screen by their keys. */
export function readFunctions(paths, answers, texts) {
  // The questions whose answers name a function or file also describe it, in the words of readers.
  const asked = new Map();
  for (const { places, question } of answers)
    for (const { path, member } of places) {
      const place = `${path} ${member}`;
      asked.set(place, `${asked.get(place) ?? ''} ${question}`);
    }
  return paths
    .filter((path) => /\.(ts|vue|mjs|css)$/.test(path) && !/\.test\.ts$|\.d\.m?ts$/.test(path))
    .flatMap(functionsOf)
    .map((entry) => {
      const { path, name, owner, comment, lines, isClass } = entry;
      const code = lines.slice(0, isClass ? MOST_OF_CLASS : MOST_LINES).join('\n');
      const words = countWords(
        [code, WORTH.code],
        [comment, WORTH.comment],
        [name, WORTH.name],
        [owner, WORTH.owner],
        [path, WORTH.path],
        [textsIn(code, texts).join(' '), WORTH.shownTexts],
        [asked.get(`${path} ${name}`) ?? '', WORTH.asked],
        [asked.get(`${path} `) ?? '', WORTH.askedOfFile],
      );
      return { ...entry, machines: machinesIn(path), words };
    });
}

/** All strings in the code, as each may be the key of a text. */
export const keysIn = (code) => [...code.matchAll(/'([^'\n]+)'/g)].map(([, key]) => key);

/** The texts of the screen whose keys stand in code. */
export const textsIn = (code, texts) => keysIn(code).flatMap((key) => texts.get(key) ?? []);
