/*
 * Holds the fixed description of the EW550, which `Ew550Ext` takes as its configuration unless its
 * constructor is given another one.
 */
import type { ExtDefinition } from '@/ext-framework/contract/definition';
import { contentIdPair } from '@/ext-framework/firmware/content-ids';
import { ew550ApiTable } from './api';
import cover from './cover.svg';
import type { Ew550Ext } from './ew550-ext';

export interface Ew550Definition extends ExtDefinition<Ew550Ext> {
  versionId: string;
}

/**
 * The older `network` protocol gets an empty list, so the requests of the press come from
 * `ew550ApiTable` alone.
 */
export const ew550Definition: Ew550Definition = {
  id: 'EW550',
  name: 'EW550',
  versionId: '1',
  productID: 'EW550',
  extContentId: contentIdPair('ew550-ext'),
  firmwareContentId: contentIdPair('ew550-firmware'),
  cover,
  // The press has no bed, and gets no jobs from the app.
  processingArea: { base: { width: 0, height: 0 }, data: [] },
  protocols: { network: () => [], networkNew: ew550ApiTable },
  supportUrls: {},
  runsOwnUpdate: true,
};
