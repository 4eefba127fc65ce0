import { readdirSync } from 'node:fs';
import {
  calleesOf,
  callersOf,
  isNumber,
  isShort,
  placeOf,
  readConstants,
  short,
  showFunction,
  showShortly,
} from './where/evidence.mjs';
import { readFunctions } from './where/functions.mjs';
import { namedMachines } from './where/machine-names.mjs';
import { rank, unknownWords } from './where/rank.mjs';
import { findShownTexts, findUsers, phraseOf, plain, readScreenTexts, says } from './where/screen-texts.mjs';
import { readAnswers, readExplanations, readTests } from './where/sources.mjs';
import { stemsOf } from './where/words.mjs';

/*
 * Answers a question about this project with the places in the code that belong to it, and finds the code that shows a text
 * of the screen: "npm run where -- who stops the head of the UV printer", "npm run where -- task finished".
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

let printed = 0;
function show(title, lines) {
  if (!lines.length) return;
  const shown = `\n${title}\n${lines.map((line) => `  ${line}`).join('\n')}`;
  printed += shown.split('\n').length;
  console.log(shown);
}
const indented = (lines) => lines.join('\n    ');

/** Code for trying things out, and mere lists of files. They are left out, as they don't decide how the app behaves. */
const TRIAL =
  /^(dev|bench|sim|tests|scripts|tools|main\/packages)\/|\/(debug|testing)\/|\/(simulated|fake-|index\.ts$)/;
const isAboutTrials = /simulat|fake|mock|pretend|test|bench|debug|develop/i.test(question);
const screenTexts = readScreenTexts(paths);
const texts = new Map(screenTexts.map(({ key, text }) => [key, text]));
const lines = readAnswers(paths);
const code = paths.filter((path) => isAboutTrials || !TRIAL.test(path));
/** A mere field says less than the function that uses it. */
const FIELD = 0.7;
const isField = (found) => found.lines.length === 1 && !found.lines[0].includes('=>') && !isNumber(found);
const functions = rank(readFunctions(code, lines, texts), question, -1)
  .map((found) => (isField(found) ? { ...found, share: found.share * FIELD } : found))
  .sort((one, other) => other.share - one.share);
const constants = readConstants(code);

/** If a machine differs from its line, its own folder says so. */
const OWN = 0.3;
show(
  'The machine',
  namedMachines(paths, question).map(({ folder, text }) => {
    const own = functions.filter(({ path, share }) => path.startsWith(folder) && share > OWN).slice(0, 3);
    return indented([text, ...own.flatMap((found) => showShortly(found, question, { texts, constants }))]);
  }),
);

/** If the question is a name from the code, its definition comes first, then its uses. */
const phrase = phraseOf(question);
const [, object = '', method = phrase] = phrase.match(/^(\w+)\.(\w+)$/) ?? [];
const isOfObject = ({ owner, path }) => `${owner} ${path}`.toLowerCase().includes(object.toLowerCase());
const named = functions.filter((found) => found.name === method && isOfObject(found));
/** For an instance, as in `this.orders = new Orders()`, its class is shown. */
const madeOf = functions
  .filter(({ lines: [first] }) => phrase === question && first.includes(` ${phrase} = new `))
  .flatMap(({ lines: [first] }) => first.match(/= new (\w+)/)?.[1] ?? []);
const defined = [
  ...named,
  ...functions.filter(({ name, isClass }) => isClass && madeOf.includes(name)),
].slice(0, 8);
const isBareName = defined.length > 0 && phrase === question && /[A-Z_.]/.test(phrase);
/** A component mostly hands on what its user does. */
const withCallees = (own) => [
  ...new Set([...own, ...own.flatMap((found) => calleesOf(found, functions)).slice(0, 10)]),
];
show(
  'Defined in',
  defined.map((found) => {
    const using = callersOf(found, functions);
    const isShown = isBareName && using.length <= 3;
    const callers = using
      .slice(0, 8)
      .map(({ place }) => place)
      .join(', ');
    const isOfComponent = (other) => other.path === found.path && other !== found;
    const called = found.path.endsWith(`/${phrase}.vue`)
      ? withCallees(functions.filter(isOfComponent).slice(0, 20))
      : calleesOf(found, functions).slice(0, isBareName ? 12 : 0);
    const room = isBareName ? 200 : 6;
    return indented([
      ...showFunction(found, question, { room, texts, constants }),
      ...(callers ? [`called by ${isShown ? '' : callers}`] : []),
      ...(isShown
        ? using.flatMap(({ caller }) => showFunction(caller, phrase, { room: 12, texts, constants }))
        : []),
      ...(called.length ? ['calls'] : []),
      ...called.flatMap((other) => showFunction(other, question, { room: 10, texts, constants })),
    ]);
  }),
);

const [inCode] = findUsers(paths, [phrase]);
const isQuoted = question.includes(`"${phrase}`);
const fittingTexts = findShownTexts(paths, screenTexts, { asked: question, functions }).slice(0, 14);
const isMissing = isQuoted && !fittingTexts.some((text) => says(text, phrase));
// If the phrase itself stands in the code, similar texts aren't needed.
const shownTexts = isMissing && inCode.length ? [] : fittingTexts;

const UNNAMED = 'no code names it: a code of a machine leads to it, or it belongs to the native screens';
/** How many texts are shown whole. The others get one line each. */
const WHOLE_TEXTS = 4;
const quoted = (text, length) => `"${short(plain(text), length)}"`;
show(
  isMissing ? 'No text of the screen reads so. The closest' : 'Texts of the screen',
  shownTexts.map(({ path, key, text, users, beside = [] }, at) => {
    if (at >= WHOLE_TEXTS) return `${quoted(text, 90)}  ${short(plain(key), 50)} ${users[0] ?? path}`;
    return indented([
      quoted(text, 120),
      `${short(plain(key), 80)} in ${path}`,
      users.slice(0, 4).join(', ') || UNNAMED,
      ...(beside.length
        ? [
            `beside ${beside
              .slice(0, 4)
              .map((other) => quoted(other, 60))
              .join(', ')}`,
          ]
        : []),
    ]);
  }),
);

/** A name without a definition, such as a field: the code after it says what it is. */
const isUndefinedName = !defined.length && phrase === question && !/\s/.test(phrase);
const isImport = ({ line }) => /^(import|export) .*\bfrom '/.test(line);
const isDeclaration = ({ line }) => /^(export |declare )*(interface|type|enum|const|class) /.test(line);
const worthOf = (use) => Number(isDeclaration(use)) - Number(isImport(use));
show(
  'In the code, as it stands',
  inCode
    .sort((one, other) => worthOf(other) - worthOf(one))
    .slice(0, 5)
    .map(({ place, line, next }) =>
      indented([`${place}  ${short(line, 120)}`, ...(isUndefinedName ? next : [])]),
    ),
);

/** How much an answer gains if the code that it names fits the question, too. */
const BEHIND = 0.5;
/** Questions about what happens are most likely answered in docs/where-when.md. */
const EVENT = /\bwhat (happens|becomes|if)\b/i.test(question) ? 1.25 : 1;

/** An answer with a smaller share of the question's words has little to do with it. */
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

const byFile = new Map();
for (const found of functions) byFile.set(found.path, [...(byFile.get(found.path) ?? []), found]);
/** The function that an answer names, or the best fitting one in the file that it names. */
function bestOf({ path, member }) {
  const own = byFile.get(path) ?? [];
  if (!member) return own.find(({ isClass }) => !isClass) ?? own[0];
  return (
    own.find(({ name }) => name === member) ?? own.find(({ lines }) => lines.join('\n').includes(member))
  );
}
const shareBehind = ({ places }) => Math.max(0, ...places.map((place) => bestOf(place)?.share ?? 0));
/** How much an answer gains by naming the file that shows the text. */
const SHOWS = 0.2;
const showing = (shownTexts[0]?.users ?? []).map((place) => place.replace(/:\d+$/, ''));
const gainOf = ({ places }) => (places.some(({ path }) => showing.includes(path)) ? SHOWS : 0);
const answers = rank(lines, question)
  .filter(({ text }) => !isBareName || text.includes(`\`${phrase}\``))
  .map((answer) => ({
    ...answer,
    share:
      (answer.share + BEHIND * shareBehind(answer) + gainOf(answer)) * (answer.isAboutEvents ? EVENT : 1),
  }))
  .sort((a, b) => b.share - a.share)
  .slice(0, 7);
const asked = question.replace(asksTests, '');
const unknown = unknownWords(answers, asked);
// A single unknown word in a long question doesn't matter.
if (unknown.length >= stemsOf(asked).length / 2 && !shownTexts.length && !defined.length)
  console.log(`\nNothing here answers all of this: no line speaks of "${unknown.join('" or "')}".`);

/** Such a question asks for a number. */
const ASKS_NUMBER = /\bhow (long|often|many|much|far|fast|large|big|small|high|wide|thick|hot|strong)\b/i;
/** The first answers come with the lines that decide, the others in a few words. */
const WITH_CODE = 3;
const roomFor = (at) => (at === 0 ? 40 : 20);
const told = new Set(defined);
/** Shows short functions that this function calls, if they belong to the same part: the decisive line is often there. */
const partOf = ({ path }) => path.split('/').slice(0, 2).join('/');
function showCalled(found) {
  const called = calleesOf(found, functions)
    .filter((other) => partOf(other) === partOf(found) && !told.has(other) && isShort(other))
    .slice(0, 4);
  for (const other of called) told.add(other);
  return called.flatMap((other) => showShortly(other, question, { texts, constants }));
}
show(
  'Who decides what',
  answers.map(({ text, places }, at) => {
    const decisive = [...new Set(places.map(bestOf))].filter(Boolean);
    if (at >= WITH_CODE) return indented([short(text, 300), decisive.slice(0, 5).map(placeOf).join(', ')]);
    const named = decisive.filter((found) => !told.has(found));
    const [best, ...others] = named.sort((one, other) => other.share - one.share).slice(0, 4);
    for (const found of named) told.add(found);
    return indented([
      text,
      ...(best ? showFunction(best, question, { room: roomFor(at), texts, constants }) : []),
      ...others.flatMap((found) =>
        at === 0
          ? showFunction(found, question, { room: 20, texts, constants })
          : showShortly(found, question, { texts, constants }),
      ),
      ...(best ? showCalled(best) : []),
    ]);
  }),
);

/** Grouped by file, as the decisive code often stands beside the best match. */
const fitting = new Map();
for (const found of functions.slice(0, 400))
  if (!told.has(found)) fitting.set(found.path, [...(fitting.get(found.path) ?? []), found]);
const fittingFiles = [...fitting.values()].slice(0, 4).map((found, at) => {
  const best = found.find(({ isClass }) => !isClass) ?? found[0];
  const callers = callersOf(best, functions)
    .slice(0, 3)
    .map(({ place }) => place)
    .join(', ');
  const others = found.filter((other) => other !== best);
  const room = at === 0 ? 25 : 15;
  if (ASKS_NUMBER.test(question)) others.sort((one, other) => isNumber(other) - isNumber(one));
  return [
    ...showFunction(best, question, { room, texts, constants }),
    ...showCalled(best),
    ...(callers ? [`called by ${callers}`] : []),
    ...others.slice(0, 4).flatMap((other) => showShortly(other, question, { texts, constants })),
  ];
});
/** Nobody would read more. */
const MOST_LINES = 220;
const isRoomFor = (at) => !isBareName && fittingFiles.slice(0, at + 1).flat().length + printed <= MOST_LINES;
show(
  'The code itself',
  fittingFiles.filter((_, at) => (at < 1 && !isBareName) || isRoomFor(at)).map(indented),
);
if (!asksTests) showTests(question, 4, WELL);
show(
  'Explained in',
  rank(readExplanations(paths), question, WELL)
    .slice(0, 2)
    .map(({ path, text }) => `${path}  ${text}`),
);
console.log(
  isBareName
    ? ''
    : '\n"npm run where -- <name>" shows a whole function, what it calls, and who calls it. What nobody here does is in docs/where-others.md.',
);
