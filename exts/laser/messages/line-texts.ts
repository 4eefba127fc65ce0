import { catalogueOf, type MessageCatalogue } from '@/ext-framework/messages/catalogue';

/** The texts of all lasers, those included that no page of this app shows. */
export const laserLineTexts: MessageCatalogue = catalogueOf(
  import.meta.glob(['./*/*.json', '!./*/safety-key.json'], { eager: true, import: 'default' }),
);
