import { synonymsOf } from './synonyms.mjs';
import { machinesIn, stemsOf } from './words.mjs';

/** How much a synonym counts, compared with the word itself. */
const SYNONYM = 0.55;
/** How much a word still gains by being repeated, and how much long texts lose. */
const REPEATED = 3;
const LONG = 0.5;
/** A machine's name counts less than other words, as code for all machines doesn't name them. */
const MACHINE = 0.6;
/** If the question names a machine: how much an entry counts that speaks of another one. */
const OF_OTHERS = 0.5;

/** Counts the words of texts, each text with what its words are worth. */
export function countWords(...texts) {
  const counts = new Map();
  let length = 0;
  for (const [text, worth] of texts) {
    for (const stem of stemsOf(text)) {
      counts.set(stem, (counts.get(stem) ?? 0) + worth);
      length += worth;
    }
  }
  return { counts, length };
}

/**
 * The entries that speak of what is asked, the best first. Rare words count more than common ones (BM25). The `share` is about 1
 * for an entry that has each word of the question once.
 */
export function rank(entries, question, least = 0) {
  const average = entries.reduce((sum, { words }) => sum + words.length, 0) / entries.length;
  const rarityOf = (stem) => {
    const count = entries.filter(({ words }) => words.counts.has(stem)).length;
    return (
      Math.log(1 + (entries.length - count + 0.5) / (count + 0.5)) * (machinesIn(stem).length ? MACHINE : 1)
    );
  };
  const asked = [...new Set(stemsOf(question))];
  const whole = asked.reduce((sum, stem) => sum + rarityOf(stem), 0);
  // A word of the question must not also count as the synonym of another one.
  const isFree = (word, stem) => word === stem || !asked.includes(word);
  const wanted = asked.map((stem) =>
    synonymsOf(stem)
      .filter((word) => isFree(word, stem))
      .map((word) => ({ word, weight: rarityOf(word) * (word === stem ? 1 : SYNONYM) })),
  );
  const machines = machinesIn(question);
  const isOfOthers = ({ machines: own = [] }) =>
    machines.length > 0 && own.length > 0 && !own.some((machine) => machines.includes(machine));

  function shareOf(entry) {
    const { counts, length } = entry.words;
    const room = REPEATED * (1 - LONG + (LONG * length) / average);
    const worthOf = ({ word, weight }) => {
      const count = counts.get(word) ?? 0;
      return (weight * count * (REPEATED + 1)) / (count + room);
    };
    const found = wanted.reduce((sum, words) => sum + Math.max(...words.map(worthOf)), 0);
    return (found / whole) * (isOfOthers(entry) ? OF_OTHERS : 1);
  }
  return entries
    .map((entry) => ({ ...entry, share: shareOf(entry) }))
    .filter(({ share }) => share > least)
    .sort((a, b) => b.share - a.share);
}

/** The question's words that none of these entries has in any way. */
export function unknownWords(entries, question) {
  // A part of a name, such as "runs" in "runs out", is none of its own.
  const asked = stemsOf(question);
  const isKnown = (stem) =>
    !asked.includes(stem) ||
    synonymsOf(stem).some((word) => entries.some(({ words }) => words.counts.has(word)));
  return question.split(/[^\w-]+/).filter((word) => stemsOf(word).some((stem) => !isKnown(stem)));
}
