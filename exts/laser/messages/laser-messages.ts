import { catalogueOf, type MessageCatalogue, mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { settingMessages } from '@/ext-framework/messages/shared-messages';

/** The texts of the lasers and their accessories that the host's own packs lack. */
export const laserMessages: MessageCatalogue = mergeCatalogues(
  settingMessages,
  catalogueOf(import.meta.glob(['./*/*.json', '!./*/other-*.json'], { eager: true, import: 'default' })),
);
