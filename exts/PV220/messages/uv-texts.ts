import { catalogueOf, type MessageCatalogue, mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { inkAlarmTexts } from './ink-alarms';

const texts = catalogueOf(
  import.meta.glob(['./*/*.json', '!./*/ink-alarms.json'], { eager: true, import: 'default' }),
);
const inkAlarms = catalogueOf(import.meta.glob('./*/ink-alarms.json', { eager: true, import: 'default' }));

/** The texts of the UV printer. The texts of an alarm are found by its code. */
export const uvTexts: MessageCatalogue = mergeCatalogues(
  texts,
  Object.fromEntries(Object.entries(inkAlarms).map(([locale, table]) => [locale, inkAlarmTexts(table)])),
);
