import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { Road } from '@/ext-framework/processing/delivery/roads';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';
import { type Halt, haltHead } from './halt-head';

/** By mode of the printer, how its head is stopped. A print is ended in other ways. */
const stops: Readonly<Partial<Record<string, readonly Halt[]>>> = {
  Scan: ['stopScan'],
  Motion: ['stopMotion'],
  Measure: ['cancelMeasure'],
};

/** Whether the head moves without printing anything. */
export const isHeadAtWork = ({ deviceInfo }: Pick<UvPrinter, 'deviceInfo'>): boolean =>
  Object.hasOwn(stops, deviceInfo.currentDeviceMode ?? '');

/** The user who has cancelled must know that the head may still move. */
export function failToStop(
  { formatMsg }: Pick<UvPrinter, 'formatMsg'>,
  key = 'device.pv220.motion_not_stopped',
): never {
  return raiseCommonError({ ...CommonError.OPERATION_FAIL, msg: formatMsg(key) });
}

/**
 * Answers by which road the printer has confirmed a stop. Fails when it has confirmed none. `atRest` are the stops for an
 * idle printer, as its mode may not show yet what was ordered. Older firmware knows only some of them.
 */
export async function stopByMode(
  ext: UvPrinter,
  tag: string,
  atRest: readonly Halt[] = [],
): Promise<Road | undefined> {
  const { currentDeviceMode = UvDeviceState.IDLE } = ext.deviceInfo;
  const { [currentDeviceMode]: halts = currentDeviceMode === UvDeviceState.IDLE ? atRest : [] } = stops;
  if (!halts.length) return undefined;
  const asked = halts.map((halt) => haltHead(ext, halt));
  for (const stop of asked) stop.catch((error) => ext.logError(`${tag} the printer has not stopped`, error));
  return Promise.any(asked).catch(({ errors }: AggregateError) => {
    throw errors[0];
  });
}
