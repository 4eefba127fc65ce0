import { keysIn } from './functions.mjs';
import { countWords, rank } from './rank.mjs';
import { readText } from './read-text.mjs';
import { machinesIn } from './words.mjs';

/** A word that stands in more lines than this is too common to lead to the right one. */
const MOST_NAMESAKES = 12;
/** How much the name and comment of the code count that shows a text: they tell when the text appears. */
const OCCASION = 1;
/** What a text gains if the app itself shows it. */
const SHOWN = 0.1;
/** Labels of up to three words count less: a question about a text mostly means a sentence. */
const LABEL = /^\S+( \S+){0,2}$/;
const LABEL_SHARE = 0.85;
/** What the texts beside it are worth, such as a dialog's title for its message, and how many belong together. */
const BESIDE = 1;
const TOGETHER = 3;
/** For so many texts, the code that shows them is searched. */
const MOST_TEXTS = 24;
/** A question about the wording, not about what it speaks of: "the text of ...", "what does it say", but not "says that". */
const ABOUT_TEXTS =
  /\b((the|which|what) (texts?|sentences?|messages?|labels?|headings?|titles?|wording|words?)|sa(y|ys|id|ying)(?! that))\b/gi;

const flat = (texts, stem = '') =>
  Object.entries(texts).flatMap(([key, value]) =>
    typeof value === 'string' ? [{ key: stem + key, text: value }] : flat(value, `${stem}${key}.`),
  );

/**
 * The part of a question that is meant literally: what stands in quotation marks, or a name from the code, such as
 * COMMON_BUSY or deviceInfo.
 */
export const phraseOf = (asked) =>
  asked.match(/["“](.+?)(?: ?(?:…|\.\.\.))?["”]/)?.[1] ??
  asked.match(/\b([\w.]*\w_\w[\w.]*\w|[a-z]+[A-Z]\w+)\b/)?.[1] ??
  asked;

/** An ellipsis, where a quotation leaves something out. */
const GAP = / ?(?:…|\.{3}) ?/;

/** As people type it: Chinese punctuation has forms of its own. */
export const plain = (text) =>
  text.normalize('NFKC').replace(/[’‘]/g, "'").replace(/[“”]/g, '"').replace(/\s+/g, ' ').trim();

/** Whether a text or its key contains all parts of a phrase, in this order. */
export function says({ key, text }, phrase) {
  const said = plain(`${key}\n${key.replaceAll('_', ' ')}\n${text}`).toLowerCase();
  let from = 0;
  return plain(phrase)
    .toLowerCase()
    .split(GAP)
    .every((part) => {
      const at = said.indexOf(part, from);
      from = at + part.length;
      return at >= 0;
    });
}

const withoutEnd = (text) =>
  plain(text)
    .toLowerCase()
    .replace(/[.!?]$/, '');

export const readScreenTexts = (paths) =>
  paths
    .filter((path) => /\/en\/[\w-]+\.json$/.test(path))
    .flatMap((path) => flat(JSON.parse(readText(path) || '{}')).map((entry) => ({ path, ...entry })));

/**
 * The texts that contain the phrase, otherwise those that the question contains. A question about a text finds the best
 * fitting ones instead.
 */
function findTexts(texts, asked, functions) {
  const phrase = plain(phraseOf(asked));
  const saying = texts.filter((text) => says(text, phrase));
  // The text that consists of the phrase alone comes first.
  if (saying.length) return saying.sort((a, b) => a.text.length - b.text.length);
  // Capital letters count, or each question about new firmware would find the label "New firmware".
  const named = texts
    .filter(({ text }) => text.includes(' ') && phrase.includes(plain(text)))
    .sort((a, b) => b.text.length - a.text.length);
  if (!asked.match(ABOUT_TEXTS) && !/["“].+["”]/.test(asked)) return named;
  const byKey = new Map(texts.map(({ key, text }) => [key, text]));
  const occasions = new Map();
  const beside = new Map();
  for (const { name, comment, lines } of functions) {
    const keys = keysIn(lines.join('\n')).filter((key) => byKey.has(key));
    for (const [at, key] of keys.entries()) {
      occasions.set(key, `${occasions.get(key) ?? ''} ${name} ${comment}`);
      const others = keys.slice(Math.max(0, at - TOGETHER), at + TOGETHER).filter((other) => other !== key);
      beside.set(key, new Set([...(beside.get(key) ?? []), ...others.map((other) => byKey.get(other))]));
    }
  }
  const notes = texts.map((entry) => ({
    ...entry,
    machines: machinesIn(entry.path),
    words: countWords(
      [entry.text, 1],
      [`${entry.path} ${entry.key}`, 0.7],
      [occasions.get(entry.key) ?? '', OCCASION],
      [[...(beside.get(entry.key) ?? [])].slice(0, 2 * TOGETHER).join(' '), BESIDE],
    ),
  }));
  const fitting = rank(notes, asked.replace(ABOUT_TEXTS, ''))
    .map((entry) => ({
      ...entry,
      share: entry.share * (LABEL.test(entry.text) ? LABEL_SHARE : 1),
      beside: [...(beside.get(entry.key) ?? [])],
    }))
    .sort((one, other) => other.share - one.share);
  return [...named, ...fitting.filter(({ key }) => !named.some((other) => other.key === key))];
}

const escaped = (text) => text.replace(/[^\w\s]/g, '\\$&');

/** Finds where code puts a key together from constants and values. Most of the key has to stand there. */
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

/** Tables of alarms have them by module and type, such as `MASTER_HUMITY: { VALUE_LOW: ... }`. */
function findAlarm(linesWith, key) {
  const [name = ''] = key.match(/[A-Z][A-Z\d]*(_[A-Z\d]+)+/) ?? [];
  for (let end = name.length; end > 0; end = name.lastIndexOf('_', end - 1)) {
    const rows = linesWith(`${name.slice(0, end)}:`);
    if (rows.length) return rows;
  }
  return [];
}

/** Where the code names a key. Some keys are put together in the code: then it is found by the key's end. */
export function findUsers(paths, keys) {
  if (!keys.length) return [];
  const files = paths
    .filter((path) => /^(main|ext-framework|exts)\/.*(?<!\.test)\.(ts|vue)$/.test(path))
    .map((path) => ({ path, text: readText(path) }));
  const lines = files.flatMap(({ path, text }) =>
    text.split('\n').map((line, at, all) => ({
      place: `${path}:${at + 1}`,
      line: line.trim().normalize('NFKC'),
      get next() {
        return all.slice(at + 1, at + 5);
      },
    })),
  );
  const linesWith = (key) => {
    const name = key.normalize('NFKC');
    const named = lines.filter(({ line }) => line.includes(name));
    const pattern = new RegExp(`(?<![\\w-])${name.replace(/\W/g, '\\$&')}(?![\\w-])`);
    return named.filter(({ line }) => pattern.test(line));
  };
  return keys.map((key) => {
    const whole = linesWith(key);
    if (whole.length) return whole;
    const templates = findTemplates(files, key);
    if (templates.length) return templates;
    const alarm = findAlarm(linesWith, key);
    if (alarm.length) return alarm;
    // The end of a key is specific enough. A key that is a sentence has no such end.
    const end = /\s/.test(key) ? '' : key.split('.').at(-1);
    const parts = end ? linesWith(end) : [];
    return parts.length > MOST_NAMESAKES ? [] : parts;
  });
}

/**
 * The fitting texts, with the places in the code that name them. First come those that say exactly what is asked, then those
 * that the app shows itself.
 */
export function findShownTexts(paths, screenTexts, { asked, functions }) {
  const texts = findTexts(screenTexts, asked, functions).slice(0, MOST_TEXTS);
  const users = findUsers(
    paths,
    texts.map(({ key }) => key),
  );
  const found = texts.map((text, at) => ({ ...text, users: users[at].map(({ place }) => place) }));
  const phrase = withoutEnd(phraseOf(asked));
  // An alarm's text is as good as others, though only a code of the machine leads to it.
  const worthOf = ({ text, users, share }) =>
    2 * Number(withoutEnd(text) === phrase) + (share ?? 1) + (users.length > 0 ? SHOWN : 0);
  return found.sort((one, other) => worthOf(other) - worthOf(one));
}
