import type { MessageTable } from '@/ext-framework/messages/catalogue';

const MODEL = '{model}';

/** Texts that the app asks for by model, and those that name the address of the after-sales service. */
export function textsByRule(table: MessageTable, models: readonly string[], email: string): MessageTable {
  // The message format gives "@" a meaning of its own.
  const address = email.replace('@', "{'@'}");
  const texts: MessageTable = {};
  for (const [key, text] of Object.entries(table)) {
    const names = key.includes(MODEL) ? models.map((model) => key.replace(MODEL, model)) : [key];
    for (const name of names) texts[name] = text.replace('{supportEmail}', address);
  }
  return texts;
}
