import { catalogueOf, type MessageCatalogue } from '@/ext-framework/messages/catalogue';
import { deviceExceptions } from '../alarms';

const files = catalogueOf(import.meta.glob('./*/*.json', { eager: true, import: 'default' }));

/** Each text gets the code for support, as nothing more is known about these alarms. */
export const sabloMessages: MessageCatalogue = Object.fromEntries(
  Object.entries(files).map(([locale, texts]) => [
    locale,
    Object.fromEntries(
      deviceExceptions.flatMap(({ code, msg }) =>
        Object.entries(texts).map(([part, text]) => [`${msg}.${part}`, text.replace('{code}', code)]),
      ),
    ),
  ]),
);
