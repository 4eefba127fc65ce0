/*
 * Takes in the printer's reports about its moisturizing tanks and its waste tank and keeps them in
 * the device info. A report may hold a full list, which replaces the stored one, or news of a
 * single tank, which is merged over what was known. Each handler returns the branch it took, and
 * `tracedHandler` logs that.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import { mergeIntoSlot, slotOf } from './slots';
import { tracedHandler } from './traced-handler';
import { unwrapTopic } from './unwrap-topic';

const placeOf = ({ index }: PlainRecord) => Number(index ?? 0);

export const byIndex = (tanks: readonly PlainRecord[]): PlainRecord[] =>
  [...tanks].sort((a, b) => placeOf(a) - placeOf(b));

export const moistureTankStatusHandler = tracedHandler('moistureTankStatusHandler', (ext, data) => {
  const record = unwrapTopic(data, 'PERIPHERAL_MOISTURE_TANK_STATUS', 'moisture_tank');
  const keys = { rawTopKeys: Object.keys(data), afterUnwrapKeys: Object.keys(record) };
  const { moisturizing: told, ...patch } = record;
  if (Array.isArray(told)) {
    // Without any numeric index the order of arrival is kept, since sorting would have nothing to
    // go by.
    const hasIndex = told.some((tank) => typeof tank?.index === 'number');
    ext.updateDeviceInfo({ moisturizing: hasIndex ? byIndex(told) : told });
    return { branch: 'full_array', length: told.length, hasIndex, ...keys };
  }
  const { index } = patch;
  if (index === undefined) {
    return { branch: 'noop', hint: 'expect moisturizing[] or incremental with index', ...keys };
  }
  // An index sent as the text "2" is valid here too and gives slot 2.
  const slot = slotOf(index);
  if (slot === undefined) return { branch: 'incremental_skip', reason: 'invalid_index', ...keys };
  // With nothing stored yet, a patch for slot 2 gives two empty tanks and then the patch.
  ext.updateDeviceInfo({ moisturizing: mergeIntoSlot(ext.deviceInfo.moisturizing ?? [], slot, patch) });
  return { branch: 'incremental', index, slot, patchKeys: Object.keys(patch), ...keys };
});

export const wasteTankStatusHandler = tracedHandler('wasteTankStatusHandler', (ext, data) => {
  if (!isRecord(data)) return { branch: 'noop', reason: 'not_plain_object' };
  const patchFromNested = isRecord(data.waste);
  const patch = (patchFromNested ? data.waste : data) as PlainRecord;
  const patchKeys = Object.keys(patch);
  if (!patchKeys.length) return { branch: 'noop', reason: 'empty_patch' };
  // Fields that the report leaves out keep their last values.
  ext.updateDeviceInfo({ waste: { ...ext.deviceInfo.waste, ...patch } });
  return { branch: 'merge', patchFromNested, patchKeys };
});
