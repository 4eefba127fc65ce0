/*
 * Declares the messages about devices that go to the native side, each with a name, a domain and a
 * Zod schema for its payload. native-side.ts loads this module with a dynamic import, so Zod is
 * not pulled in until the first push is let through. It spreads devicePushes into the object that
 * tellNative hands to its callbacks, where an entry is called as to.currentInstance(id), for
 * example. The entries are plain declarations except needReset, a method that remembers each
 * machine's last state in a module-level map. An entry has to work without `this`, because the
 * mirror passes featureGate straight to forEach.
 */
import * as z from 'zod';
import {
  needResetNotice,
  pushNeedReset,
  type ResetInterruption,
  toNeedResetReason,
} from '@/main/device-src-bridge/core/need-reset';
import { defineEvent, defineState } from '@/main/device-src-bridge/core/notifications';

/**
 * The default for this table. Entries that belong to one family of machines give their own domain
 * instead, such as 'lr' for mdState or 'fennowm' for laserHeadPosition.
 */
const domain = 'common';
/** Every model adds fields of its own. */
const openRecord = z.record(z.string(), z.unknown());

/**
 * Shared by two pushes: latestConnectStatus sends one such object, connectStatus a record of them
 * by instance key. The ip is optional because the mirror leaves the key out of latestConnectStatus
 * when the address is empty, so a reader has to expect a status without it.
 */
const connectStatus = z.object({
  id: z.string(),
  ip: z.string().optional(),
  connected: z.boolean(),
  localConnected: z.boolean(),
  cloudConnected: z.boolean(),
});

/** The last known state of each machine, by its instance id. */
const interruptions = new Map<string, ResetInterruption>();

/** What the native side is told about the current device and all others. */
export const devicePushes = {
  authState: defineState({
    name: 'deviceAuthState',
    domain,
    description: 'A device asks for its button, or has admitted or refused this app',
    payload: z.object({
      ip: z.string(),
      sn: z.string().optional(),
      deviceId: z.string().optional(),
      state: z.enum(['waiting', 'success', 'timeout', 'occupied', 'busy', 'failed']),
      timeoutSec: z.number().optional().describe('Time to press the button, with "waiting"'),
    }),
  }),
  currentInstance: defineState({
    name: 'currentInstanceId',
    domain,
    description: 'Key of the current device, empty without one',
    payload: z.string(),
  }),
  extId: defineState({
    name: 'currentExtId',
    domain,
    description: 'Extension id of the current device, empty without one',
    payload: z.string(),
  }),
  deviceInfo: defineState({
    name: 'currentDeviceInfo',
    domain,
    description: 'All that is known of the current device',
    payload: openRecord,
  }),
  currentStatus: defineState({
    name: 'currentDeviceStatus',
    domain,
    description: 'Status word of the current device, empty without one',
    payload: z.string(),
  }),
  latestConnectStatus: defineState({
    name: 'latestConnectStatus',
    domain,
    description: 'Channels of the device whose connection changed last',
    payload: connectStatus,
  }),
  deviceData: defineState({
    name: 'deviceData',
    domain,
    description: 'Last data of every device, by instance key',
    payload: openRecord,
  }),
  connected: defineState({
    name: 'currentDeviceConnected',
    domain,
    description: 'Whether the current device is connected',
    payload: z.boolean(),
  }),
  connectStatus: defineState({
    name: 'connectStatus',
    domain,
    description: 'Channels of every connected device, by instance key',
    payload: z.record(z.string(), connectStatus),
  }),
  deviceList: defineState({
    name: 'onlineDeviceList',
    domain,
    description: 'The devices that the user can pick',
    payload: z.array(openRecord),
  }),
  mqttConnected: defineState({
    name: 'mqttConnected',
    domain,
    description: "Whether the account's line to the cloud is up",
    payload: z.boolean(),
  }),
  /** Called with the current device's state. Tells the native side only about new interruptions. */
  needReset(machine: string, { isInterrupted, reason }: { isInterrupted: boolean; reason: unknown }) {
    // The reason arrives as unknown, straight from the device info. It is converted before it is
    // compared and stored, so that the old and the new state on both sides of the comparison have
    // the same form.
    const now = { resetInterrupt: isInterrupted, reason: toNeedResetReason(reason) };
    // Has to run before the map is written, or the state would be compared with itself. For a
    // machine that has not been seen yet, the previous state is undefined.
    const notice = needResetNotice(interruptions.get(machine), now);
    // Stored even when no notice results. An interruption that ends is thereby remembered as
    // ended: after true, false, true, the last call is compared with false and not with the first
    // true. Entries are kept by machine, so switching to another device and back doesn't forget
    // what was known of the first.
    interruptions.set(machine, now);
    // Without a notice nothing is pushed and the empty value is returned. Otherwise the result of
    // pushNeedReset goes back to tellNative, which awaits it and logs a failure.
    return notice && pushNeedReset(notice);
  },
  featureGate: defineEvent({
    name: 'featureGate',
    domain,
    description: "Whether a device's firmware supports a feature",
    payload: z.object({ sn: z.string(), feature: z.string(), supported: z.boolean() }),
  }),
  mdState: defineState({
    name: 'mdState',
    domain: 'lr',
    description: 'Whether the current device has a safety key switch, and whether it is in use',
    payload: z.object({ supportMD: z.boolean(), mdMode: z.boolean() }),
  }),
  processingState: defineState({
    name: 'processingState',
    domain,
    description: "State of the current device's job",
    payload: z.looseObject({
      stage: z.string(),
      rawStatus: z.string(),
      isConnected: z.boolean(),
      isProcessing: z.boolean(),
      taskId: z.string(),
      snCode: z.string(),
      instanceId: z.string(),
    }),
  }),
  processingTaskList: defineState({
    name: 'processingTaskList',
    domain,
    description: 'Task lists of all connected devices',
    payload: z.object({
      devices: z.array(
        z.object({
          snCode: z.string(),
          deviceId: z.string(),
          processing: z.array(z.unknown()),
          history: z.array(z.unknown()),
          updatedAt: z.number(),
        }),
      ),
      updatedAt: z.number(),
    }),
  }),
  laserHeadPosition: defineState({
    name: 'fennowmLaserHeadPosition',
    domain: 'fennowm',
    description: 'Where the laser head is, in millimetres',
    payload: z.object({ x: z.number(), y: z.number() }),
  }),
  deviceButton: defineEvent({
    name: 'deviceButton',
    domain: 'lr',
    description: 'A key of the machine was pressed',
    payload: z.object({
      press: z.enum(['short', 'long']),
      button: z.enum(['process', 'walkBorder', 'pedal']),
    }),
  }),
  deviceLogStatus: defineState({
    name: 'deviceLogStatus',
    domain,
    description: "How far a device's log is on its way to the cloud",
    payload: z.object({
      status: z.enum(['get', 'upload', 'success', 'fail']),
      progress: z.number(),
      url: z.string(),
      failReason: z.string(),
    }),
  }),
};
