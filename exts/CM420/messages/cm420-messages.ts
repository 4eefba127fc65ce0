import { catalogueOf, type MessageCatalogue, type MessageTable } from '@/ext-framework/messages/catalogue';
import { isOverheated, KNOWN_ALARMS } from '../alarms';

const CODE = '{code}';

const TOO_HOT = '5002';

/** Most codes only matter to the service, and share one text. So do those for a laser head that is too hot. */
function complete(table: MessageTable): MessageTable {
  const shared = Object.entries(table).filter(([key]) => key.includes(CODE));
  const texts = KNOWN_ALARMS.flatMap((code) =>
    shared.map(([key, text]) => [
      key.replace(CODE, code),
      isOverheated(code) ? table[key.replace(CODE, TOO_HOT)] : text.replace(CODE, code),
    ]),
  );
  return { ...Object.fromEntries(texts), ...table };
}

const files = catalogueOf(import.meta.glob('./*/*.json', { eager: true, import: 'default' }));

/** The phone has its own texts for the alarms; these are for the page. */
export const cm420Messages: MessageCatalogue = Object.fromEntries(
  Object.entries(files).map(([locale, table]) => [locale, complete(table)]),
);
