import { readText } from './read-text.mjs';

const indentOf = (line) => line.search(/\S/);
const isComment = (line = '') => /^\s*(\/?\*|\/\/)/.test(line);

/** What a file declares, and the members of its classes and tables: `start(`, `MAX_TASKS =`, `gapClose: (`. */
const DECLARED =
  /^(?:export |default |declare |async |function |class |const |let )+\*?([\w$]+)|^ {2}(?:(?:private|protected|public|static|override|readonly|async|get|set) )*\*?#?([A-Za-z_$][\w$]*)(?:\(|<|\?? = |: (?:\(|async|\{|\[)|: [\w<>]+ = )/;
const NO_NAME = /^(if|for|while|switch|return|catch|await|else|function|constructor)$/;

/** The last line of what begins at a line: all that is indented further, with the brackets that close it. */
function endOf(lines, first) {
  const indent = indentOf(lines[first]);
  let last = first;
  for (let at = first + 1; at < lines.length; at++) {
    if (!lines[at].trim()) continue;
    const isClosing = indentOf(lines[at]) === indent && /^\s*[)}\]]/.test(lines[at]);
    if (indentOf(lines[at]) <= indent && !isClosing) break;
    last = at;
    if (isClosing && !/[{([]$/.test(lines[at])) break;
  }
  return last;
}

/** The functions, tables and values of a file, each with its comment and its own lines. */
export function functionsOf(path) {
  const text = readText(path);
  const lines = text.split('\n');
  const found = [];
  let owner = '';
  let from = path.endsWith('.vue') ? Math.max(0, lines.findIndex((line) => line.startsWith('<script'))) : 0;
  for (let at = from; at < lines.length; at++) {
    if (lines[at].startsWith('</script')) break;
    const [, top, member] = lines[at].match(DECLARED) ?? [];
    const name = top ?? member;
    if (!name || NO_NAME.test(name)) continue;
    if (top) owner = '';
    const last = endOf(lines, at);
    let first = at;
    while (isComment(lines[first - 1])) first--;
    found.push({
      path,
      name,
      owner: member ? owner : '',
      line: at + 1,
      comment: lines.slice(first, at).join(' ').replace(/[/*\s]+/g, ' ').trim(),
      lines: lines.slice(at, last + 1),
    });
    if (top) owner = name;
  }
  return found;
}
