/*
 * Collects the task lists of connected devices and sends the whole set to the native side whenever
 * one changes. The caller hands in the connected devices; each new one gets a listener, and every
 * snapshot it delivers replaces that device's entry and triggers a push. Devices that have dropped
 * out are unsubscribed and their entries deleted, then a single push sends what remains.
 */
import type { Ext } from '@/ext-framework/contract/ext';
import type { TaskListSnapshot } from '@/ext-framework/contract/processing-services';
import { tellNative } from './native-side';

interface DeviceTaskList extends Required<TaskListSnapshot> {
  snCode: string;
  deviceId: string;
}

/** Tells the native side about the task lists of all connected devices. */
export class TaskListBridge {
  private readonly processingTaskListSubs = new Map<string, { unsub: () => void; snCode: string }>();
  /**
   * Keyed by serial number, while the subscriptions are keyed by instance id. The subscription
   * therefore carries `snCode`, so that the entry can still be found once the device is gone.
   */
  private readonly processingTaskListSnapshots = new Map<string, DeviceTaskList>();

  constructor() {
    // After a reload, the native side still has the old page's lists. This clears them.
    this.push();
  }

  /** Follows the devices that are connected now, and stops following all others. */
  reconcileProcessingTaskListListeners(connected: Iterable<Ext>): void {
    const alive = new Set<string>();
    for (const ext of connected) {
      const { instanceId, deviceInfo, processingTaskBridge } = ext;
      if (!processingTaskBridge || !deviceInfo.snCode) continue;
      alive.add(instanceId);
      if (!this.processingTaskListSubs.has(instanceId)) this.follow(ext, deviceInfo.snCode);
    }
    const gone = [...this.processingTaskListSubs].filter(([instanceId]) => !alive.has(instanceId));
    for (const [instanceId, { unsub, snCode }] of gone) {
      unsub();
      this.processingTaskListSubs.delete(instanceId);
      this.processingTaskListSnapshots.delete(snCode);
    }
    // Newly followed devices need no push here, because their own listener pushes.
    if (gone.length) this.push();
  }

  private follow(ext: Ext, snCode: string): void {
    const unsub = ext.processingTaskBridge!.onTaskListSnapshotChange(
      ({ processing = [], history = [], updatedAt = 0 }) => {
        const { id: deviceId = '' } = ext.deviceInfo;
        this.processingTaskListSnapshots.set(snCode, { snCode, deviceId, processing, history, updatedAt });
        this.push();
      },
    );
    this.processingTaskListSubs.set(ext.instanceId, { unsub, snCode });
  }

  private push(): void {
    const devices = [...this.processingTaskListSnapshots.values()];
    void tellNative(
      (to) => to.processingTaskList({ devices, updatedAt: Date.now() }),
      'Failed to push processing task list',
    );
  }
}
