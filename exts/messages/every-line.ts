import {
  type MessageCatalogue,
  type MessageTable,
  mergeCatalogues,
} from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import { fennowMessages } from '../FennowMax/messages/fennow-messages';
import { SUPPORT_EMAIL } from '../film/installation';
import { filmTexts } from '../film/messages/film-texts';
import { textsByRule } from '../film/messages/texts-by-rule';
import { laserLineTexts } from '../laser/messages/line-texts';
import { uvTexts } from '../PV220/messages/uv-texts';

/** Without the texts that stand in for the host's packs: their own extension brings those. */
function ofDevices(table: MessageTable): MessageTable {
  const rows = Object.entries(table).filter(([key]) => key.startsWith('device.'));
  return textsByRule(Object.fromEntries(rows), [], SUPPORT_EMAIL);
}

/**
 * The texts of every line of machines, those without an extension of their own included. The printers
 * bring them along.
 */
export const everyLine: MessageCatalogue = mergeCatalogues(
  sharedMessages,
  fennowMessages,
  Object.fromEntries(Object.entries(laserLineTexts).map(([locale, table]) => [locale, ofDevices(table)])),
  uvTexts,
  filmTexts,
);
