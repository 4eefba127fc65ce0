import { failureRecord } from '@/common/failure-text';
import type { UvPrinter } from '../uv-printer';

/** The printer reports what it is at: what it has told before may be old. */
export function askState(ext: Pick<UvPrinter, 'apis' | 'logWarn'>): void {
  ext.apis?.syncDeviceState().catch((error) => ext.logWarn('syncDeviceState', failureRecord(error)));
}
