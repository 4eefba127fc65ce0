import { catalogueOf, type MessageCatalogue } from './catalogue';

/** For machines with texts of their own that can carry accessories. */
export const accessoryMessages: MessageCatalogue = catalogueOf(
  import.meta.glob('./*/accessories.json', { eager: true, import: 'default' }),
);

/** The texts that belong to no single line of machines. */
export const sharedMessages: MessageCatalogue = catalogueOf(
  import.meta.glob('./*/*.json', { eager: true, import: 'default' }),
);
