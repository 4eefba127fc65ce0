import { catalogueOf, type MessageCatalogue } from './catalogue';

/** For the lasers, which have their own texts for errors. */
export const settingMessages: MessageCatalogue = catalogueOf(
  import.meta.glob(['./*/accessories.json', './*/common.json'], { eager: true, import: 'default' }),
);

/** The texts that belong to no single line of machines. */
export const sharedMessages: MessageCatalogue = catalogueOf(
  import.meta.glob('./*/*.json', { eager: true, import: 'default' }),
);
