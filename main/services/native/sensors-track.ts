import type { BridgeEvent } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { nativeClient } from '../native-client';

const logger = createLogger('[SensorsTrack]');

interface Tracker {
  nativeSensorsTrack?(eventName: string, data: unknown): void;
}

/** Usage events of the native screens, passed to the tracker that is set in `QoApi`, if any. */
export class SensorsTrackClient extends nativeClient('vyxSensorsTrack', {}) {
  override processEvent(event: BridgeEvent): void {
    logger.log('原生埋点事件: ', JSON.stringify(event));
    (globalThis.QoApi as Tracker | undefined)?.nativeSensorsTrack?.(event.eventName, event.data);
  }
}
