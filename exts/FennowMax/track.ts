/*
 * Passes usage events on to the host page, under a fixed set of names.
 */
import { hostPage } from '@/ext-framework/contract/host-page';

/** Usage events of this machine alone. */
export function track(
  name:
    | 'FennowMrepost'
    | 'distanceMeasureFailed'
    | 'processingModuleSNIdentificationError'
    | 'startCalibration'
    | 'completeCalibration'
    | 'exitCalibration'
    | 'fireAlarmSwitch',
  properties: Record<string, unknown>,
): void {
  // Without `sensors` the event is dropped silently.
  hostPage.sensors?.track(name, properties);
}
