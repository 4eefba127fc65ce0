import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { JobDelivery } from './job-delivery';

/** An extension whose jobs and frames go to the machine by its `delivery`. */
export interface DeliveringExt extends DeviceExtBase {
  readonly delivery: JobDelivery;
}
