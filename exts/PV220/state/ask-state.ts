import { failureRecord } from '@/common/failure-text';
import type { UvPrinter } from '../uv-printer';

/** Has the printer report its state, as the known one may be old. */
export function askState(ext: Pick<UvPrinter, 'apis' | 'logWarn'>): void {
  ext.apis?.syncDeviceState().catch((error) => ext.logWarn('syncDeviceState', failureRecord(error)));
}
