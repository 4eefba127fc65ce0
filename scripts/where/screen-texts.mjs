import { keysIn } from './functions.mjs';
import { countWords, rank } from './rank.mjs';
import { readText } from './read-text.mjs';
import { machinesIn } from './words.mjs';

/** A word that more lines have is an everyday one. */
const MOST_NAMESAKES = 12;
/** What the name and comment of the code that shows a text are worth: they tell when it comes. */
const OCCASION = 1;
/** Their users are looked for. */
const MOST_TEXTS = 24;
/** A question about the wording, not about what it speaks of: "the text of ...", "what does it say", but not "says that". */
const ABOUT_TEXTS =
  /\b((the|which|what) (texts?|sentences?|messages?|labels?|wording|words?)|sa(y|ys|id|ying)(?! that))\b/gi;

const flat = (texts, stem = '') =>
  Object.entries(texts).flatMap(([key, value]) =>
    typeof value === 'string' ? [{ key: stem + key, text: value }] : flat(value, `${stem}${key}.`),
  );

/** What stands in quotation marks is meant to the letter, and so are names of code, such as COMMON_BUSY or deviceInfo. */
export const phraseOf = (asked) =>
  asked.match(/["“](.+)["”]/)?.[1] ?? asked.match(/\b([\w.]*\w_\w[\w.]*\w|[a-z]+[A-Z]\w+)\b/)?.[1] ?? asked;

/** As people type it. */
export const plain = (text) => text.replace(/[’‘]/g, "'").replace(/[“”]/g, '"').replace(/\s+/g, ' ').trim();

const withoutEnd = (text) =>
  plain(text)
    .toLowerCase()
    .replace(/[.!?]$/, '');

export const readScreenTexts = (paths) =>
  paths
    .filter((path) => /\/en\/[\w-]+\.json$/.test(path))
    .flatMap((path) => flat(JSON.parse(readText(path) || '{}')).map((entry) => ({ path, ...entry })));

/** The texts that say this, else those named in the question; of a question about a text those that fit best. */
function findTexts(texts, asked, functions) {
  const phrase = plain(phraseOf(asked));
  const wanted = phrase.toLowerCase();
  const saying = texts.filter(({ key, text }) =>
    plain(`${key}\n${key.replaceAll('_', ' ')}\n${text}`)
      .toLowerCase()
      .includes(wanted),
  );
  // The one that says nothing else comes first.
  if (saying.length) return saying.sort((a, b) => a.text.length - b.text.length);
  // To the letter, or each question about new firmware would have the label "New firmware".
  const named = texts
    .filter(({ text }) => text.includes(' ') && phrase.includes(plain(text)))
    .sort((a, b) => b.text.length - a.text.length);
  if (!asked.match(ABOUT_TEXTS)) return named;
  const occasions = new Map();
  for (const { name, comment, lines } of functions)
    for (const key of keysIn(lines.join('\n')))
      occasions.set(key, `${occasions.get(key) ?? ''} ${name} ${comment}`);
  const notes = texts.map((entry) => ({
    ...entry,
    machines: machinesIn(entry.path),
    words: countWords(
      [entry.text, 1],
      [`${entry.path} ${entry.key}`, 0.7],
      [occasions.get(entry.key) ?? '', OCCASION],
    ),
  }));
  const fitting = rank(notes, asked.replace(ABOUT_TEXTS, ''));
  return [...named, ...fitting.filter(({ key }) => !named.some((other) => other.key === key))];
}

const escaped = (text) => text.replace(/[^\w\s]/g, '\\$&');

/** Where code puts a key together of constants and values: most of it has to stand there. */
function findTemplates(files, key) {
  return files.flatMap(({ path, text }) =>
    [...text.matchAll(/`([^`]*\$\{[^`]*)`/g)]
      .filter(([, template]) => {
        const parts = template.split(/\$\{[^}]*\}/);
        return (
          parts.join('').length > key.length / 2 &&
          new RegExp(`^${parts.map(escaped).join('.+')}$`, 's').test(key)
        );
      })
      .map(({ index }) => ({ place: `${path}:${text.slice(0, index).split('\n').length}`, line: '' })),
  );
}

/** Where the code names a key. Some keys are put together: then their rarest part tells where. */
export function findUsers(paths, keys) {
  if (!keys.length) return [];
  const files = paths
    .filter((path) => /^(main|ext-framework|exts)\/.*(?<!\.test)\.(ts|vue)$/.test(path))
    .map((path) => ({ path, text: readText(path) }));
  const lines = files.flatMap(({ path, text }) =>
    text.split('\n').map((line, at) => ({ place: `${path}:${at + 1}`, line: line.trim() })),
  );
  const linesWith = (name) => {
    const named = lines.filter(({ line }) => line.includes(name));
    const pattern = new RegExp(`(?<![\\w-])${name.replace(/\W/g, '\\$&')}(?![\\w-])`);
    return named.filter(({ line }) => pattern.test(line));
  };
  return keys.map((key) => {
    const whole = linesWith(key);
    if (whole.length) return whole;
    const templates = findTemplates(files, key);
    if (templates.length) return templates;
    const parts = key.split('.').map(linesWith);
    const [rarest = []] = parts.filter(({ length }) => length > 0).sort((a, b) => a.length - b.length);
    return rarest.length > MOST_NAMESAKES ? [] : rarest;
  });
}

/** With the places that name them; those ahead that say just what is asked, then those that the app shows itself. */
export function findShownTexts(paths, screenTexts, { asked, functions }) {
  const texts = findTexts(screenTexts, asked, functions).slice(0, MOST_TEXTS);
  const users = findUsers(
    paths,
    texts.map(({ key }) => key),
  );
  const found = texts.map((text, at) => ({ ...text, users: users[at].map(({ place }) => place) }));
  const phrase = withoutEnd(phraseOf(asked));
  const worthOf = ({ text, users }) => 2 * Number(withoutEnd(text) === phrase) + Number(users.length > 0);
  return found.sort((one, other) => worthOf(other) - worthOf(one));
}
