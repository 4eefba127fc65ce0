import { createI18n } from 'vue-i18n';

/** The signs by which a message is more than its text. */
const SIGNS = /[{}@|]/g;

/** Takes every key for a text, and fails for one that it can't read. */
const trial = createI18n({
  legacy: false,
  missingWarn: false,
  fallbackWarn: false,
  messageResolver: (_, text) => text,
});
const readable = new Map<string, string>();

/** As in "@:key", "@.upper:key" and "@:{'key'}". */
const LINKS = /@(?:\.\w+)?:(?:\{'([^']+)'\}|([^\s{}()@|]+))/g;

const plain = (text: string) => text.replace(SIGNS, "{'$&'}");

/** Whether the texts that a text links to lead round in a circle. */
function isEndless(text: string, find: (key: string) => unknown, path: readonly string[] = []): boolean {
  return [...text.matchAll(LINKS)].some(([, quoted, key = quoted!]) => {
    const linked = path.includes(key) || find(key);
    return linked === true || (typeof linked === 'string' && isEndless(linked, find, [...path, key]));
  });
}

/**
 * Packs come from outside, and one text that can't be read would empty the page: it is shown as it stands. `find` tells
 * the texts of other keys.
 */
export function toReadableMessage(text: string, find: (key: string) => unknown = () => undefined): string {
  if (text.search(SIGNS) < 0) return text;
  if (isEndless(text, find)) return plain(text);
  const known = readable.get(text);
  if (known !== undefined) return known;
  let message = text;
  try {
    trial.global.t(text);
  } catch {
    message = plain(text);
  }
  readable.set(text, message);
  return message;
}
