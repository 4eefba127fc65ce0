/*
 * Merges the shared messages with those from the JSON files one folder below, which are loaded
 * eagerly.
 */
import { catalogueOf, type MessageCatalogue, mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';

export const fennowMessages: MessageCatalogue = mergeCatalogues(
  sharedMessages,
  catalogueOf(import.meta.glob('./*/*.json', { eager: true, import: 'default' })),
);
