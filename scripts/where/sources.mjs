import { existsSync } from 'node:fs';
import { countWords } from './rank.mjs';
import { readText } from './read-text.mjs';
import { machinesIn } from './words.mjs';

/** At the end of an answer: "(also: fine, dense)". */
const OTHER_WORDS = / \(also: ([^)]+)\)$/;
/** Titles of tests say in plain words what happens. */
const TITLE = /^( *)(?:(describe|test|it)[\w.]*|\]\))\((['"`])(.+?)\3/gm;

const isCode = (name) => /^[\w./-]+\.(ts|vue|mjs|css)$/.test(name) && existsSync(name);

/** The code files that an answer names, each with the function that is named before it, if any. */
function placesOf(answer) {
  const places = [];
  let members = [];
  for (const [, name] of answer.matchAll(/`([^`]+)`/g)) {
    if (/^\w+$/.test(name)) members.push(name);
    else {
      if (isCode(name))
        places.push(...(members.length ? members : ['']).map((member) => ({ path: name, member })));
      members = [];
    }
  }
  return places;
}

/** The lines of docs/where*.md: a question and its answer, which names the places. */
export const readAnswers = (paths) =>
  paths
    .filter((path) => /^docs\/where.*\.md$/.test(path))
    .flatMap((path) =>
      readText(path)
        .split('\n')
        .map((line) => ({ path, line })),
    )
    .filter(({ line }) => line.startsWith('- **'))
    .map(({ path, line }) => {
      const [, asked, answer] = line.split('**');
      const [, otherWords = ''] = line.match(OTHER_WORDS) ?? [];
      const question = `${asked} ${otherWords}`;
      // Such as "UV printer: ...".
      const [label = ''] = asked.match(/^[\w, ]+(?=:)/) ?? [];
      const text = line.replace(OTHER_WORDS, '').replace(/^- |\*\*/g, '');
      return {
        text,
        isAboutEvents: path.endsWith('-when.md'),
        question,
        places: placesOf(text),
        machines: machinesIn(label),
        words: countWords([question, 4], [answer, 1]),
      };
    });

export const readTests = (paths) =>
  paths
    .filter((path) => path.endsWith('.test.ts'))
    .flatMap((path) => {
      const text = readText(path);
      let subject = '';
      return [...text.matchAll(TITLE)].flatMap(({ 1: indent, 2: kind, 4: title, index }) => {
        if (kind === 'describe' || !indent) subject = kind === 'describe' ? title : '';
        if (kind === 'describe') return [];
        const said = `${subject} ${title}`.trim();
        const line = text.slice(0, index).split('\n').length;
        return {
          path,
          line,
          text: said,
          machines: machinesIn(path),
          words: countWords([said, 1], [path, 0.5]),
        };
      });
    });

/** Rows, list items and paragraphs of the other documents. */
export const readExplanations = (paths) =>
  paths
    .filter((path) => path.endsWith('.md') && !path.startsWith('docs/'))
    .flatMap((path) =>
      readText(path)
        .replace(/```[\s\S]*?```/g, '')
        .split(/\n(?=[|\-#\n])/)
        .map((part) => part.replace(/\s+/g, ' ').trim())
        .filter((part) => part && !/^(#|\| ?-)/.test(part))
        .map((text) => ({ path, text, words: countWords([text, 1], [path, 0.5]) })),
    );
