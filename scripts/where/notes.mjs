import { readText } from './read-text.mjs';
import { stemsOf } from './words.mjs';

/** A comment with the line below it, or what a file exports without one. */
const NOTE = /\/\*\*?([\s\S]*?)\*\/\s*(.*)|((?:^[ \t]*\/\/.*\n)+)\s*(.*)|^(export .*)/gm;

/** With fewer it is a heading or a name, and tells nothing. */
const LEAST_WORDS = 3;

/** Pages and machines to try things with: they show, others decide. */
const TRIAL = /^(dev|bench|sim|tests|main\/packages)\//;

/** Titles of tests say in plain words what happens. */
const TITLE = /^( *)(?:(describe|test|it)[\w.]*|\]\))\((['"`])(.+?)\3/gm;

const plain = (text = '') =>
  text
    .replace(/^\s*(\*|\/\/)/gm, ' ')
    .replace(/\s+/g, ' ')
    .trim();

function notesOfCode(path, text) {
  const beside = stemsOf(path);
  const isTrial = TRIAL.test(path);
  const notes = [...text.matchAll(NOTE)].flatMap((found) => {
    const [, block, belowBlock, lines, belowLines, exported] = found;
    const comment = plain(block ?? lines);
    const code = plain(belowBlock ?? belowLines ?? exported);
    const words = stemsOf(`${comment} ${code}`);
    if (words.size < LEAST_WORDS) return [];
    const line = text.slice(0, found.index).split('\n').length;
    return { isTrial, path, line, text: comment, code, words, beside };
  });
  return notes.length ? notes : [{ isTrial, path, line: 1, text: '', code: '', words: new Set(), beside }];
}

function notesOfTests(path, text) {
  const beside = stemsOf(path);
  let subject = '';
  return [...text.matchAll(TITLE)].flatMap(({ 1: indent, 2: kind, 4: title, index }) => {
    if (kind === 'describe') subject = title;
    if (kind === 'describe') return [];
    if (!indent) subject = '';
    const line = text.slice(0, index).split('\n').length;
    const said = `${subject} ${title}`.trim();
    return { isTest: true, path, line, text: said, words: stemsOf(said), beside };
  });
}

/** At the end of an answer: "(also: fine, dense)". */
const OTHER_WORDS = / \(also: ([^)]+)\)$/;

/** Rows, list items and paragraphs, each with the title that it stands below. */
function notesOfDocument(path, text) {
  const isGuide = path.startsWith('docs/');
  let title = '';
  return text
    .replace(/```[\s\S]*?```/g, '')
    .split(/\n(?=[|\-#\n])/)
    .map(plain)
    .flatMap((part) => {
      if (part.startsWith('#')) title = part.startsWith('###') ? `${title.split(' ###')[0]} ${part}` : part;
      if (!part || /^(#|\| ?-)/.test(part)) return [];
      const isAnswer = isGuide && part.startsWith('- **');
      // Of an answer its question, with the words that others use for it; of a row its name.
      const subject = part.split(isAnswer ? '**' : '|')[1] ?? part;
      const [, otherWords = ''] = part.match(OTHER_WORDS) ?? [];
      const beside = stemsOf(`${title} ${part}`);
      const words = stemsOf(`${subject} ${otherWords}`);
      const [, firstPath = ''] = part.match(/`([^`]+\/[^`]*)`/) ?? [];
      const isTrial = TRIAL.test(firstPath);
      return {
        isAnswer,
        isExplanation: !isGuide,
        isTrial,
        path,
        text: part.replace(OTHER_WORDS, ''),
        words,
        beside,
      };
    });
}

export const readNotes = (paths) =>
  paths.flatMap((path) => {
    const text = readText(path);
    if (path.endsWith('.md')) return notesOfDocument(path, text);
    return path.endsWith('.test.ts') ? notesOfTests(path, text) : notesOfCode(path, text);
  });
