import type { MessageCatalogue } from '@/ext-framework/messages/catalogue';
import { everyLine } from '../../messages/every-line';

/** What the film printers bring along: the texts of every line of machines. */
export const filmMessages: MessageCatalogue = everyLine;
