import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { isUnlistedAlarm, mapCm420Alarm } from '../alarms';

const isTold = (value: unknown) => value !== undefined && value !== null && value !== '';

/** Raises what the machine reports, one alarm or a list of them. */
export function raiseAlarms(ext: DeviceExtBase, alarms: unknown): void {
  for (const item of [alarms].flat().filter(isRecord)) {
    const info = isRecord(item.info) ? item.info : {};
    const code = info.code ?? item.code;
    const message = info.message ?? item.message;
    if (!isTold(code)) continue;
    const mapped = mapCm420Alarm({ code, level: item.level, message });
    if (!mapped) {
      ext.logInfo('reportDeviceAlarms: dropped', item);
      continue;
    }
    if (isUnlistedAlarm(mapped)) ext.logWarn('reportDeviceAlarms: unlisted code', item);
    const { hostCode, emitLevel, ...alarm } = mapped;
    const msg = isTold(message) && { msg: String(message) };
    ext.onReceiveError({ ...alarm, ...msg, code: hostCode, level: emitLevel });
  }
}

/** The user has seen the flame. */
export function settleFlame(ext: DeviceExtBase): void {
  try {
    ext.deviceErrorManager.confirmFlame();
  } catch (error) {
    ext.logError('confirmAfterFlame', failureText(error));
  }
}
