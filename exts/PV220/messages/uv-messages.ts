import type { MessageCatalogue } from '@/ext-framework/messages/catalogue';
import { everyLine } from '../../messages/every-line';

/** What the UV printer brings along: the texts of every line of machines. */
export const uvMessages: MessageCatalogue = everyLine;
