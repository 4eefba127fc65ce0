import type { MessageCatalogue } from '@/ext-framework/messages/catalogue';
import en from './en.json';

/** The texts of the lasers that the host's own packs lack. */
export const laserMessages: MessageCatalogue = { en };
