/*
 * Defines the events that announce changes in the account's devices, each with a schema for its
 * payload. They share the device id as the common part.
 */
import * as z from 'zod';
import { defineEvent } from '@/main/device-src-bridge/core/notifications';

const device = z.object({ deviceId: z.string() });

/**
 * Only `deviceId` is required; a listener must cope with a missing code, serial number or name.
 */
export const publishDeviceBound = defineEvent({
  name: 'deviceBound',
  domain: 'common',
  description: 'A device was bound to the signed-in account',
  payload: device.extend({
    deviceCode: z.string().optional(),
    sn: z.string().optional(),
    deviceName: z.string().optional(),
  }),
});

/** The native side hides a device for a while after it was unbound. */
export const publishUnbindSuppressionLifted = defineEvent({
  name: 'deviceUnbindSuppressionLifted',
  domain: 'common',
  description: 'A device that was unbound recently may be shown again',
  payload: device,
});

export const publishDeviceUnbound = defineEvent({
  name: 'deviceUnbound',
  domain: 'common',
  description: 'A device was removed from the signed-in account',
  payload: device,
});
