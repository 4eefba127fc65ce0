import { toRaw, watch } from 'vue';
import { throttle } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import { onAuthStateChange } from '../../device/auth/auth-state';
import type { AccountMqttClient } from '../../device/cloud/account-mqtt-client';
import { findByAddress } from '../../device/list/device-item';
import type { OnlineDeviceManager } from '../../device/list/online-device-manager';
import type { DeviceManager } from '../../device/manager/device-manager';
import type { ConnectStatus } from '../../device/manager/session-registry';
import { followMachineSignals } from './machine-signals';
import { tellNative, tellWhenNew } from './native-side';
import type { ProcessingStateBridge } from './processing-state-bridge';
import { TaskListBridge } from './task-list-bridge';

/** How deep the rows are observed: as deep as their fields. */
const ROW_FIELDS = 2;
/** The whole list is sent whenever one machine answers, and there may be hundreds. */
const LIST_INTERVAL = 500;

/** Sent at the start too: after a reload of the page the native side still has the old page's values. */
const FROM_START = { immediate: true };

/** Sent when the user of the device has signed out. */
const noDevice: ConnectStatus = {
  id: '',
  ip: '',
  connected: false,
  localConnected: false,
  cloudConnected: false,
};

export interface MirroredParts {
  deviceManager: Pick<
    DeviceManager,
    | 'currentInstanceId'
    | 'ext'
    | 'extId'
    | 'deviceInfo'
    | 'currentStatus'
    | 'deviceData'
    | 'connected'
    | 'connectStatus'
    | 'latestConnectStatus'
    | 'connectedExts'
  >;
  onlineDeviceManager: Pick<OnlineDeviceManager, 'deviceList' | 'allDevices'>;
  mqttClient: Pick<AccountMqttClient, 'mqttConnected'>;
}

/** Tells the native side of every change of the current device and of the device list, as long as the page lives. */
export function mirrorCurrentDevice(
  { deviceManager: device, onlineDeviceManager: list, mqttClient }: MirroredParts,
  processingState: ProcessingStateBridge,
): void {
  const taskLists = new TaskListBridge();
  let leaveMachine: (() => void) | undefined;

  // These values are often set again without a change.
  const tellDeviceInfo = tellWhenNew(
    () => device.deviceInfo.value,
    (to, info) => to.deviceInfo(info),
  );
  const tellFeatureGates = tellWhenNew(
    () => featureGatesOf(device.ext.value),
    (to, gates) => gates.forEach(to.featureGate),
    'pushFeatureGates failed',
  );
  const tellMdState = tellWhenNew(
    () => mdStateOf(device.ext.value),
    (to, state) => to.mdState(state),
    'pushMdState failed',
  );
  const tellConnectStatus = tellWhenNew(
    () => ({ ...toRaw(device.connectStatus) }),
    (to, status) => to.connectStatus(status),
  );

  onAuthStateChange((event) => {
    // Before these services exist, the native side doesn't use devices.
    if (!globalThis.KWS) return;
    const row = findByAddress(list.allDevices, event.ip);
    void tellNative((to) => to.authState({ ...event, sn: row?.sn, deviceId: row && String(row.id) }));
  });

  // At once, before anything else of a new machine: its job would be taken for that of the one before.
  watch(device.currentInstanceId, (id) => tellNative((to) => to.currentInstance(id)), {
    ...FROM_START,
    flush: 'sync',
  });
  watch(device.extId, (id) => tellNative((to) => to.extId(id)), FROM_START);
  const tellAllOfDevice = () => {
    tellDeviceInfo();
    tellFeatureGates();
    tellMdState();
  };
  watch(device.deviceInfo, tellAllOfDevice, FROM_START);
  watch(device.currentStatus, (status) => tellNative((to) => to.currentStatus(status ?? '')), FROM_START);
  watch(
    () => device.latestConnectStatus,
    tellWhenNew(
      () => {
        const { ip, ...channels } = device.latestConnectStatus ?? noDevice;
        return { ...channels, ...(ip && { ip }) };
      },
      (to, status) => to.latestConnectStatus(status),
    ),
    FROM_START,
  );
  watch(
    device.deviceData,
    tellWhenNew(
      () => device.deviceData.value,
      (to, data) => to.deviceData(data),
    ),
    FROM_START,
  );
  watch(device.connected, (isConnected) => tellNative((to) => to.connected(isConnected)), FROM_START);
  watch(() => device.connectStatus, tellConnectStatus, { deep: true, ...FROM_START });
  // Watches this list, not `connected`: a machine that is back counts as connected before it is in the list.
  watch(
    () => [...device.connectedExts.values()],
    (connected) => taskLists.reconcileProcessingTaskListListeners(connected),
    FROM_START,
  );
  const tellDeviceList = tellWhenNew(
    () => list.deviceList.map((row) => ({ ...row })),
    (to, rows) => to.deviceList(rows),
  );
  watch(() => list.deviceList, throttle(tellDeviceList, LIST_INTERVAL), { deep: ROW_FIELDS });
  watch(
    () => mqttClient.mqttConnected,
    (isConnected) => tellNative((to) => to.mqttConnected(isConnected)),
    FROM_START,
  );
  watch(
    () => {
      const { resetInterrupt, resetInterruptReason: reason } = device.deviceInfo.value;
      return [device.currentInstanceId.value, Boolean(resetInterrupt), reason] as const;
    },
    ([machine, isInterrupted, reason]) =>
      tellNative((to) => to.needReset(machine, { isInterrupted, reason })),
    FROM_START,
  );

  watch(
    device.ext,
    (ext) => {
      processingState.rebindProcessingStateListener(ext);
      leaveMachine?.();
      leaveMachine = ext && followMachineSignals(ext);
      tellFeatureGates();
      tellMdState();
    },
    FROM_START,
  );
}

function featureGatesOf(ext?: Ext): { sn: string; feature: string; supported: boolean }[] {
  const sn = ext?.deviceInfo.snCode;
  if (!sn) return [];
  return Object.entries(ext.allFeatureSupports()).map(([feature, supported]) => ({ sn, feature, supported }));
}

function mdStateOf({ md }: Partial<Pick<Ext, 'md'>> = {}): { supportMD: boolean; mdMode: boolean } {
  return { supportMD: Boolean(md?.isSupport), mdMode: Boolean(md?.supportAndEnable) };
}
