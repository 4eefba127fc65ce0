/*
 * Keeps the usage event names in one list, from which their type is derived, and passes events to
 * the host page's tracker if it has one.
 */
import { nameSet, type ValueOf } from '@/common/value-set';
import { hostPage } from '../../contract/host-page';

/** Usage events of the extensions. */
export const TrackEvent = nameSet(
  'getFUscreen',
  'getFireLevel',
  'buttonClick',
  'generateScreenshot',
  'switch',
  'inputBox',
  'paramScheme',
  'slideAdjust',
  'inputEdit',
  'getMechineFire',
  'toast',
  'dialogShow',
  'dialogOperation',
  'calibrate',
  'uploadGCode',
  'startProcess',
  'generateGCode',
  'processingResult',
);
export type TrackEvent = ValueOf<typeof TrackEvent>;

/**
 * The data must be serializable: a value that contains itself would throw here, before the event
 * is sent.
 */
export function trackEvent(name: TrackEvent, data: Record<string, unknown>): void {
  console.log('sensorsTrack', name, JSON.stringify(data));
  hostPage.sensors?.track(name, data);
}
