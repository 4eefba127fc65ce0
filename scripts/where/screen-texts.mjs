import { countWords, rank } from './rank.mjs';
import { readText } from './read-text.mjs';
import { machinesIn } from './words.mjs';

/** A word that more lines have is an everyday one. */
const MOST_NAMESAKES = 12;
/** Their users are looked for. */
const MOST_TEXTS = 24;
/** A question about the wording, not about what it speaks of: "the text of ...", "what does it say". */
const ABOUT_TEXTS =
  /\b((the|which|what) (texts?|sentences?|messages?|labels?|wording|words?)|sa(y|ys|id|ying))\b/gi;

const flat = (texts, stem = '') =>
  Object.entries(texts).flatMap(([key, value]) =>
    typeof value === 'string' ? [{ key: stem + key, text: value }] : flat(value, `${stem}${key}.`),
  );

/** What stands in quotation marks is meant to the letter, and so are names of code, such as COMMON_BUSY or deviceInfo. */
export const phraseOf = (asked) =>
  asked.match(/["“](.+)["”]/)?.[1] ?? asked.match(/\b([\w.]*\w_\w[\w.]*\w|[a-z]+[A-Z]\w+)\b/)?.[1] ?? asked;

/** The texts that say this or are named in the question; of a question about a text those that fit best. */
function findTexts(paths, asked) {
  const texts = paths
    .filter((path) => /\/en\/[\w-]+\.json$/.test(path))
    .flatMap((path) => flat(JSON.parse(readText(path) || '{}')).map((entry) => ({ path, ...entry })));
  const phrase = phraseOf(asked).toLowerCase();
  const isSaying = ({ key, text }) => `${key}\n${text}`.toLowerCase().includes(phrase);
  const isNamed = ({ text }) => text.includes(' ') && phrase.includes(text.toLowerCase());
  // The one that says nothing else comes first.
  const saying = texts
    .filter((entry) => isSaying(entry) || isNamed(entry))
    .sort((a, b) => a.text.length - b.text.length);
  if (saying.some(isSaying) || !asked.match(ABOUT_TEXTS)) return saying;
  const notes = texts.map((entry) => ({
    ...entry,
    machines: machinesIn(entry.path),
    words: countWords([entry.text, 1], [`${entry.path} ${entry.key}`, 0.7]),
  }));
  const fitting = rank(notes, asked.replace(ABOUT_TEXTS, ''));
  return [...saying, ...fitting.filter(({ key }) => !saying.some((named) => named.key === key))];
}

/** Where the code names a key. Some keys are put together: then their rarest part tells where. */
export function findUsers(paths, keys) {
  if (!keys.length) return [];
  const lines = paths
    .filter((path) => /^(main|ext-framework|exts)\/.*(?<!\.test)\.(ts|vue)$/.test(path))
    .flatMap((path) =>
      readText(path)
        .split('\n')
        .map((line, at) => ({ place: `${path}:${at + 1}`, line: line.trim() })),
    );
  const linesWith = (name) => {
    const named = lines.filter(({ line }) => line.includes(name));
    const pattern = new RegExp(`(?<![\\w-])${name.replace(/\W/g, '\\$&')}(?![\\w-])`);
    return named.filter(({ line }) => pattern.test(line));
  };
  return keys.map((key) => {
    const whole = linesWith(key);
    if (whole.length) return whole;
    const parts = key.split('.').map(linesWith);
    const [rarest = []] = parts.filter(({ length }) => length > 0).sort((a, b) => a.length - b.length);
    return rarest.length > MOST_NAMESAKES ? [] : rarest;
  });
}

/** With the places that name them, those ahead that the app shows itself. */
export function findShownTexts(paths, asked) {
  const texts = findTexts(paths, asked).slice(0, MOST_TEXTS);
  const users = findUsers(
    paths,
    texts.map(({ key }) => key),
  );
  const found = texts.map((text, at) => ({ ...text, users: users[at].map(({ place }) => place) }));
  return [...found.filter(({ users }) => users.length), ...found.filter(({ users }) => !users.length)];
}
