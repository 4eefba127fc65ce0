import { mergeMessages } from '@/common/messages';

/**
 * Texts by their whole dotted key. Not nested, as "device.error.qx14" may have a text and also be the beginning of other
 * keys.
 */
export type MessageTable = Record<string, string>;

/** What an extension gives as its `lang`: a table for each locale ("en", "zh-hant"). */
export type MessageCatalogue = Record<string, MessageTable>;

/** If a key is in several catalogues, the last one counts. */
export function mergeCatalogues(...catalogues: MessageCatalogue[]): MessageCatalogue {
  return mergeMessages(...catalogues) as MessageCatalogue;
}

/** The tables of a folder with one subfolder for each locale. */
export function catalogueOf(files: Record<string, MessageTable>): MessageCatalogue {
  const catalogue: MessageCatalogue = {};
  for (const [path, table] of Object.entries(files)) {
    const [, locale = ''] = /([\w-]+)\/[\w-]+\.json$/.exec(path) ?? [];
    catalogue[locale] = { ...catalogue[locale], ...table };
  }
  return catalogue;
}
