import { createFakeExt } from '@/ext-framework/core/fake-ext';
import type { FilmPrinter } from '../film-printer';

/** A printer with only what the task lists need. */
export function createListedPrinter(fields: object = {}): FilmPrinter {
  const ext = createFakeExt();
  ext.connected = true;
  ext.deviceInfo = { connected: true, snCode: 'SN1' };
  return Object.assign(ext, { clientId: 'me', isKwsService: true, ...fields }) as unknown as FilmPrinter;
}
