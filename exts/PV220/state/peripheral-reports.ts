/*
 * Turns reports about the climate, air purifier, filter, pallet and lid into fields of the device
 * info. The handlers check the reported value first and answer with a noop branch, without an
 * update, if it can't be used. A filter that is put in also starts a request for its run time,
 * whose answer goes through the same handler as a pushed run time.
 */
import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { readFlag } from '../checks/peripherals';
import type { PalletKind } from '../model/hardware';
import { logPushBranch } from '../push/trace';
import type { PushData, UvPrinter } from '../uv-printer';
import { tracedHandler } from './traced-handler';
import { unwrapTopic } from './unwrap-topic';

const NO_FILTER = -1;

/**
 * A value that wasn't reported is left out of the result, so news of the temperature alone doesn't
 * overwrite the humidity. Numbers may come as text: { temperature: '21.5' } gives { temp: 21.5 }.
 */
export const readClimate = (record: PlainRecord): { temp?: number; humity?: number } => {
  const temp = record.temp ?? record.temperature;
  const humity = record.humity ?? record.humidity;
  return {
    ...(temp !== undefined && { temp: Number(temp) }),
    ...(humity !== undefined && { humity: Number(humity) }),
  };
};

export const tempHumityHandler = tracedHandler('tempHumityHandler', (ext, data) => {
  const record = unwrapTopic(data, 'PERIPHERAL_TEMP_HUMITY', 'temp_humity');
  const climate = readClimate(record);
  const afterUnwrapKeys = Object.keys(record);
  if (!Object.keys(climate).length) {
    return { branch: 'noop', hint: 'no temp/humity (or alias) after unwrap', afterUnwrapKeys };
  }
  ext.updateDeviceInfo(climate);
  return { branch: 'merge', ...climate, afterUnwrapKeys };
});

export const airPurifierRunTimeHandler = tracedHandler('airPurifierRunTimeHandler', (ext, data) => {
  const { airPurifierRunTime: told } = data;
  // Null has to be turned away before the conversion, because Number(null) is 0 and would pass as
  // a run time.
  if (told === undefined || told === null) return { branch: 'noop', topKeys: Object.keys(data) };
  const airPurifierRunTime = Number(told);
  if (!Number.isFinite(airPurifierRunTime)) {
    return { branch: 'noop', reason: 'airPurifierRunTime_not_finite' };
  }
  ext.updateDeviceInfo({ airPurifierRunTime });
  return { branch: 'merge', airPurifierRunTime };
});

const FILTER = 'filterStatusHandler';

const takeFilter = tracedHandler(FILTER, (ext, { state }) => {
  const filter = readFlag(state);
  if (filter === undefined) return { branch: 'noop', reason: 'state_invalid' };
  ext.updateDeviceInfo({ filter, ...(!filter && { airPurifierRunTime: NO_FILTER }) });
  return { branch: 'merge', filter };
});

/** A filter that has just been put in has its own run time. */
export async function filterStatusHandler(ext: UvPrinter, data: PushData): Promise<void> {
  // This has to come before the request, since the check after the answer expects the filter flag
  // to be set in the device info.
  takeFilter(ext, data);
  if (!readFlag(data.state)) return;
  const { device } = ext;
  try {
    const answer = await ext.apis!.getAirPurifierRunTime<unknown>();
    // The filter may have been taken out again meanwhile.
    const isCurrent = ext.device === device && ext.deviceInfo.filter === true;
    if (isCurrent && isRecord(answer) && Object.keys(answer).length) airPurifierRunTimeHandler(ext, answer);
  } catch (error) {
    // A failed request is only logged. The filter still counts as present, and the run time keeps
    // its former value.
    logPushBranch(ext, FILTER, { branch: 'refresh_run_time_failed', error: failureText(error) });
  }
}

export const palletStatusHandler = tracedHandler('palletStatusHandler', (ext, { state }) => {
  // Null becomes NaN here instead of 0, so a report without a state isn't taken for pallet 0.
  const pallet = Number(state ?? Number.NaN);
  if (!Number.isFinite(pallet)) return { branch: 'noop', reason: 'state_not_finite' };
  ext.updateDeviceInfo({ pallet: pallet as PalletKind });
  return { branch: 'merge', pallet };
});

export const lidStatusHandler = tracedHandler('lidStatusHandler', (ext, { state }) => {
  const lid = readFlag(state);
  if (lid === undefined) return { branch: 'noop', reason: 'state_invalid' };
  ext.updateDeviceInfo({ lid });
  return { branch: 'merge', lid };
});
