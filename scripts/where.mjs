import { readdirSync } from 'node:fs';
import { bestLineOf, evidenceOf } from './where/evidence.mjs';
import { rank, unknownWords } from './where/rank.mjs';
import { findShownTexts, findUsers, phraseOf } from './where/screen-texts.mjs';
import { readAnswers, readExplanations, readFiles, readTests } from './where/sources.mjs';
import { stemsOf } from './where/words.mjs';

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
const paths = folders
  .flatMap((folder) =>
    readdirSync(folder, { recursive: true }).map((path) => `${folder}/${path}`.replaceAll('\\', '/')),
  )
  .filter((path) => !path.startsWith('scripts/where'));

function show(title, lines) {
  if (lines.length) console.log(`\n${title}\n${lines.map((line) => `  ${line}`).join('\n')}`);
}
const short = (text, length) =>
  text.length > length ? `${text.slice(0, text.lastIndexOf(' ', length))} …` : text;
const showCode = ({ path, line, text, code }) =>
  `${path}:${line}  ${short(code, 90)}${text && `  // ${short(text, 200)}`}`;

const UNNAMED = 'no code names it: a code of a machine leads to it, or it belongs to the native screens';
const texts = findShownTexts(paths, question).slice(0, 5);
show(
  'Texts of the screen',
  texts.map(({ path, key, text, users }) => {
    const shownBy = users.slice(0, 4).join(', ') || UNNAMED;
    return `"${short(text, 120)}"\n    ${key} in ${path}\n    ${shownBy}`;
  }),
);

const [inCode] = findUsers(paths, [phraseOf(question)]);
show(
  'In the code, as it stands',
  inCode.slice(0, 5).map(({ place, line }) => `${place}  ${short(line, 120)}`),
);

/** Pages, machines and tests to try things with: they show, others decide. */
const TRIAL = /^(dev|bench|sim|tests|scripts|tools|main\/packages)\/|\/debug\/|\/simulated/;
const isAboutTrials = /simulat|fake|mock|pretend|test|bench|debug|develop/i.test(question);
/** How much an answer gains by what the places that it names say themselves. */
const BEHIND = 0.5;
/** Who asks what happens finds the answer most likely in docs/where-when.md. */
const EVENT = /\bwhat (happens|becomes|if)\b/i.test(question) ? 1.25 : 1;
/** The places that the first answers name also say what they do; further ones are soon read over. */
const WITH_EVIDENCE = 3;

/** What has a smaller share of the question has little to do with it. */
const WELL = 0.55;
function showTests(asked, most, least) {
  const fitting = rank(readTests(paths), asked, least).slice(0, most);
  show(
    'Tests see to it that',
    fitting.map(({ path, line, text }) => `${text}  (${path}:${line})`),
  );
}
/** "Which test shows that ..." */
const ABOUT_TESTS =
  /\b(which|what) tests?\b( (shows?|covers?|checks?))?|\bwhere (is|are) (the |a )?tests? (that|for|of)\b/i;
const [asksTests = ''] = question.match(ABOUT_TESTS) ?? [];
if (asksTests) showTests(question.replace(asksTests, ''), 10, 0);

const lines = readAnswers(paths);
const files = rank(readFiles(paths, lines), question).filter(
  ({ path }) => isAboutTrials || !TRIAL.test(path),
);
const shares = new Map(files.map(({ path, share }) => [path, share]));
const shareBehind = ({ places }) => Math.max(0, ...places.map(({ path }) => shares.get(path) ?? 0));
const answers = rank(lines, question)
  .map((answer) => ({
    ...answer,
    share: (answer.share + BEHIND * shareBehind(answer)) * (answer.isAboutEvents ? EVENT : 1),
  }))
  .sort((a, b) => b.share - a.share)
  .slice(0, 10);
const asked = question.replace(asksTests, '');
const unknown = unknownWords(answers, asked);
// A single odd word in a long question is mostly a matter of taste.
if (unknown.length >= stemsOf(asked).length / 2 && !texts.length)
  console.log(`\nNothing here answers all of this: no line speaks of "${unknown.join('" or "')}".`);
show(
  'Who decides what',
  answers.map(({ text, places }, at) => {
    const evidence = at < WITH_EVIDENCE ? evidenceOf(places.slice(0, 4), question).map(showCode) : [];
    return [text, ...evidence].join('\n    ');
  }),
);

const named = new Set(answers.flatMap(({ places }) => places.map(({ path }) => path)));
show(
  'More code that speaks of it',
  files
    .filter(({ path }) => !named.has(path))
    .slice(0, 10)
    .map(({ path }) => showCode(bestLineOf(path, question))),
);
if (!asksTests) showTests(question, 4, WELL);
show(
  'Explained in',
  rank(readExplanations(paths), question, WELL)
    .slice(0, 2)
    .map(({ path, text }) => `${path}  ${text}`),
);
console.log('\nWhat others do, and what nobody does, is in docs/where-others.md.');
