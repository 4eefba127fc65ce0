import { catalogueOf, type MessageCatalogue, type MessageTable } from '@/ext-framework/messages/catalogue';
import { SUPPORT_EMAIL } from '../installation';
import { underOlderNames } from './older-names';
import { textsByRule } from './texts-by-rule';

const files = catalogueOf(import.meta.glob('./*/*.json', { eager: true, import: 'default' }));

/** Adds the texts that are derived from those in the files. */
function complete(table: MessageTable): MessageTable {
  const texts = textsByRule(table, ['pv210', 'pv230'], SUPPORT_EMAIL);
  return { ...texts, ...underOlderNames(texts) };
}

/** The texts of the film printers that the host's own packs lack. */
export const filmTexts: MessageCatalogue = Object.fromEntries(
  Object.entries(files).map(([locale, table]) => [locale, complete(table)]),
);
