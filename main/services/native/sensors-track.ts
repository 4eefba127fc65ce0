import type { BridgeEvent } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { nativeClient } from '../native-client';

const logger = createLogger('[SensorsTrack]');

/** Usage events of the native screens. */
export class SensorsTrackClient extends nativeClient('vyxSensorsTrack', {}) {
  override processEvent(event: BridgeEvent): void {
    logger.log('原生埋点事件: ', JSON.stringify(event));
  }
}
