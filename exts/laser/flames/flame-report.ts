import { burningStages } from '@/ext-framework/contract/job-stages';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { fieldsOf } from '../reports/report-fields';
import { deviceErrorDescriptors, type FireAlarm } from '../series/alarms';

interface FlameReport {
  level: number;
  info?: unknown;
  /** The flame counts whatever the machine is doing. */
  force?: boolean;
}

/** From this level on the machine stops by itself. */
const STOPPING_LEVEL = 2;

/** Answers the alarm, if there is reason for one, and has the machine's photos of the flame stored. */
export function handleFlameDetected(
  ext: SabloMaxDevice,
  { level, info, force = false }: FlameReport,
): FireAlarm | undefined {
  const { deviceInfo, appContext } = ext;
  ext.flames.told++;
  ext.flames.reports++;
  const { currentStatus = '' } = deviceInfo;
  // Until a new connection has told the machine's state, it may be burning.
  const isUnknown = ext.device && (!ext.connected || currentStatus === 'DISCONNECT');
  const mayBurn = isUnknown || ext.isJobAtRest || burningStages.includes(currentStatus);
  if (!force && !mayBurn) return undefined;
  const { fire } = deviceErrorDescriptors(ext);
  appContext.utils.gtmDeviceException({ ...fire, snCode: deviceInfo.snCode }, deviceInfo);
  trackEvent('getFireLevel', { x: level });
  void ext.flames.photos.upload();
  const isProcessAutoStopped = force || level >= STOPPING_LEVEL;
  return { ...fire, cola: fieldsOf(info).cola, fireLevel: level, isProcessAutoStopped };
}
