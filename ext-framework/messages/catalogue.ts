import { mergeMessages } from '@/common/messages';

/** Texts by their whole dotted key: "device.error.qx14" may have a text and be the stem of others. */
export type MessageTable = Record<string, string>;

/** What an extension gives as its `lang`: a table for each locale ("en", "zh-hant"). */
export type MessageCatalogue = Record<string, MessageTable>;

/** On equal keys the later catalogue wins. */
export function mergeCatalogues(...catalogues: MessageCatalogue[]): MessageCatalogue {
  return mergeMessages(...catalogues) as MessageCatalogue;
}

/** The tables of a folder, which lie in one folder for each locale. */
export function catalogueOf(files: Record<string, MessageTable>): MessageCatalogue {
  const catalogue: MessageCatalogue = {};
  for (const [path, table] of Object.entries(files)) {
    const [, locale = ''] = /([\w-]+)\/[\w-]+\.json$/.exec(path) ?? [];
    catalogue[locale] = { ...catalogue[locale], ...table };
  }
  return catalogue;
}
