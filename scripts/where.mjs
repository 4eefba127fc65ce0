import { readdirSync } from 'node:fs';
import { evidenceOf } from './where/evidence.mjs';
import { readNotes } from './where/notes.mjs';
import { rank } from './where/rank.mjs';
import { findShownTexts, findUsers, phraseOf } from './where/screen-texts.mjs';

/*
 * Answers a question about this project by the places that belong to it, and finds who shows a text of the screen:
 * "npm run where -- who stops the head of the UV printer", "npm run where -- task finished".
 */
const question = process.argv.slice(2).join(' ').trim();
if (!question) {
  console.error('What do you look for? For example: npm run where -- who stops the head of the UV printer');
  process.exit(1);
}

const folders = readdirSync('.', { withFileTypes: true })
  .filter((entry) => entry.isDirectory() && !/^(\.|node_modules$|dist$)/.test(entry.name))
  .map(({ name }) => name);
const paths = folders.flatMap((folder) =>
  readdirSync(folder, { recursive: true }).map((path) => `${folder}/${path}`.replaceAll('\\', '/')),
);
const isRead = (path) =>
  /\.(ts|vue|mjs|md)$/.test(path) && !/\.d\.m?ts$|^(main\/lang|scripts\/where)/.test(path);

function show(title, lines) {
  if (lines.length) console.log(`\n${title}\n${lines.map((line) => `  ${line}`).join('\n')}`);
}
const short = (text, length) => (text.length > length ? `${text.slice(0, length)} …` : text);
const showCode = ({ path, line, text, code }) =>
  `${path}:${line}  ${short(code, text ? 90 : 200)}${text && `  // ${short(text, 200)}`}`;

const notes = readNotes(paths.filter(isRead));
/** One for each code file. */
const best = (isMeant, count) =>
  rank(notes.filter(isMeant), question)
    .filter(({ line, path }, at, meant) => !line || meant.findIndex((note) => note.path === path) === at)
    .slice(0, count);

const UNNAMED = 'no code names it: a code of a machine leads to it, or it belongs to the native screens';
show(
  'Texts of the screen',
  findShownTexts(paths, question)
    .slice(0, 8)
    .map(({ path, key, text, users }) => {
      const shownBy = users.slice(0, 4).join(', ') || UNNAMED;
      return `"${short(text, 120)}"\n    ${key} in ${path}\n    ${shownBy}`;
    }),
);

const [inCode] = findUsers(paths, [phraseOf(question)]);
show('In the code, as it stands', inCode.slice(0, 8));

const answers = best(({ isAnswer }) => isAnswer, 5);
show(
  'Who decides what',
  answers.map(({ text }) =>
    [text.replace(/^- |\*\*/g, ''), ...evidenceOf(text, notes, question).map(showCode)].join('\n    '),
  ),
);
show('Code', best(({ code }) => code, 6).map(showCode));
show(
  'Tests see to it that',
  best(({ isTest }) => isTest, 4).map(({ path, line, text }) => `${short(text, 200)}  (${path}:${line})`),
);
show(
  'Explained in',
  best(({ isExplanation }) => isExplanation, 2).map(({ path, text }) => `${path}  ${short(text, 300)}`),
);
console.log('\nWhat others do, and what nobody does, is in docs/where-others.md.');
