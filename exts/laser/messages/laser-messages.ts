import { catalogueOf, type MessageCatalogue, mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { accessoryMessages } from '@/ext-framework/messages/shared-messages';

/** The texts of the lasers and their accessories that the host's own packs lack. */
export const laserMessages: MessageCatalogue = mergeCatalogues(
  accessoryMessages,
  catalogueOf(import.meta.glob('./*/*.json', { eager: true, import: 'default' })),
);
