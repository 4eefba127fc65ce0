import type { MessageCatalogue } from './catalogue';
import accessories from './en/accessories.json';
import common from './en/common.json';
import errors from './en/errors.json';
import other from './en/other.json';

/** The texts that belong to no single line of machines. */
export const sharedMessages: MessageCatalogue = {
  en: { ...common, ...errors, ...accessories, ...other },
};
