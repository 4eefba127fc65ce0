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

/** Packs come from outside, and one text that can't be read would empty the page: it is shown as it stands. */
export function toReadableMessage(text: string): string {
  if (text.search(SIGNS) < 0) return text;
  const known = readable.get(text);
  if (known !== undefined) return known;
  let message = text;
  try {
    trial.global.t(text);
  } catch {
    message = text.replace(SIGNS, "{'$&'}");
  }
  readable.set(text, message);
  return message;
}
