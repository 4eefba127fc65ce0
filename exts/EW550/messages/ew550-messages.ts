/*
 * Gathers the JSON files one folder down into one message catalogue, loaded together with the
 * module.
 */
import { catalogueOf, type MessageCatalogue } from '@/ext-framework/messages/catalogue';

export const ew550Messages: MessageCatalogue = catalogueOf(
  import.meta.glob('./*/*.json', { eager: true, import: 'default' }),
);
