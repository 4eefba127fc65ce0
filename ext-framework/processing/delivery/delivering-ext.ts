import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { JobDelivery } from './job-delivery';

/** An extension that sends its jobs and frames through its `delivery`. */
export interface DeliveringExt extends DeviceExtBase {
  readonly delivery: JobDelivery;
}
