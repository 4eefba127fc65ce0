import { createI18n } from 'vue-i18n';

/** The characters that have a special meaning in a message. */
const SIGNS = /[{}@|]/g;

/** Uses every key as its own text, and throws if the text can't be parsed. */
const trial = createI18n({
  legacy: false,
  missingWarn: false,
  fallbackWarn: false,
  messageResolver: (_, text) => text,
});
const readable = new Map<string, string>();

/** Links, such as "@:key", "@.upper:key" and "@:{'key'}". */
const LINKS = /@(?:\.\w+)?:(?:\{'([^']+)'\}|([^\s{}()@|]+))/g;

const plain = (text: string) => text.replace(SIGNS, "{'$&'}");

/** Whether a text links to itself, directly or through other texts. */
function isEndless(text: string, find: (key: string) => unknown, path: readonly string[] = []): boolean {
  return [...text.matchAll(LINKS)].some(([, quoted, key = quoted!]) => {
    const linked = path.includes(key) || find(key);
    return linked === true || (typeof linked === 'string' && isEndless(linked, find, [...path, key]));
  });
}

/**
 * Packs come from outside, and a single text that can't be parsed would leave the page empty. Such a text is shown
 * unchanged. `find` returns the texts of other keys.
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
