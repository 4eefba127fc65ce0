import { stemsOf } from './words.mjs';

/** How much a word counts that stands not in the note itself but beside it, such as in the name of its file. */
const BESIDE = 0.6;
/** What has less than this share of the best score, or of the whole question, is about something else. */
const OF_THE_BEST = 0.6;
const OF_THE_QUESTION = 0.3;

/** Who asks for what tries the app wants it as much as the app, or first. */
const ABOUT_TRIALS = /simulat|fake|mock|test|bench|debug|develop/i;
const ABOUT_SIMULATION = /simulat|fake|mock/i;

/** The notes that have most of the question's words, the best first. The rarer a word is, the more it counts. */
export function rank(notes, question) {
  const subject = [...stemsOf(question)].map((word) => {
    const count = notes.filter(({ words }) => words.has(word)).length;
    return { word, weight: Math.log(notes.length / (count || Math.sqrt(notes.length))) };
  });
  const isDemoted = ({ isTrial }) =>
    isTrial ? !ABOUT_TRIALS.test(question) : ABOUT_SIMULATION.test(question);
  const sum = (weights) => weights.reduce((total, weight) => total + weight, 0);
  const whole = sum(subject.map(({ weight }) => weight));
  const scored = notes
    .map((note) => {
      const { words, beside } = note;
      const shares = subject.map(
        ({ word, weight }) => (words.has(word) ? 1 : beside.has(word) && BESIDE) * weight,
      );
      // Of two that say the same, the shorter one is more to the point, and the app comes before what tries it.
      const share = (sum(shares) / whole) * (1 - 0.012 * Math.min(words.size, 30));
      return { note, share, score: share * (isDemoted(note) ? 0.75 : 1) };
    })
    .filter(({ share }) => share >= OF_THE_QUESTION)
    .sort((a, b) => b.score - a.score);
  return scored.filter(({ score }) => score >= scored[0].score * OF_THE_BEST).map(({ note }) => note);
}
