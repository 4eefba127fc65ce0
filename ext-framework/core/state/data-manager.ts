import { shallowReactive } from 'vue';
import { mergeRecords, type PlainRecord } from '@/common/records';
import type { DeviceInfo } from '../../contract/device-info';
import type { Ext } from '../../contract/ext';
import type { ConnectionType } from '../../contract/platform';
import type { DeviceExtBase } from '../base/device-ext-base';

export interface ExtData {
  connected?: boolean;
  connectType?: ConnectionType;
  canvasId?: string;
  customProjectData?: PlainRecord;
  /** Background photos by canvas id. */
  bgData?: Record<string, { bgUrl: string; bgImg: unknown }>;
  [field: string]: unknown;
}

/** The records of one extension; changes of the two that the host shows are announced. */
export class DataManager {
  private readonly record: ExtData = {};
  private shownInfo: PlainRecord = {};
  private readonly device = shallowReactive<DeviceInfo>({});

  constructor(private readonly ext: DeviceExtBase) {}

  get data(): ExtData {
    return this.record;
  }

  /** Records in it are merged, lists replaced. */
  set data(fields: ExtData) {
    Object.assign(this.record, mergeRecords(this.record, fields));
  }

  get extInfo(): PlainRecord {
    return this.shownInfo;
  }

  set extInfo(fields: PlainRecord) {
    this.shownInfo = { ...this.shownInfo, ...fields };
    this.ext.emit('UPDATE_EXT_INFO', { ...this.shownInfo, instanceId: this.ext.instanceId });
  }

  /** One record for the life of the extension. Fields written straight into it are not announced. */
  get deviceInfo(): DeviceInfo {
    return this.device;
  }

  set deviceInfo(fields: DeviceInfo) {
    const { device, ext } = this;
    // A device that has not recognised its laser head reports no power. Who has given the record reads it on.
    if (device.power && fields.power === 0) fields.power = device.power;
    // The host finds a machine by its serial number: without it nobody could stop its job any more.
    if (device.snCode && 'snCode' in fields) fields.snCode ||= device.snCode;
    Object.assign(device, fields);
    // Native screens read this one, and most machines tell by the other alone that another phone has renamed them.
    if (fields.name && fields.deviceName === undefined) device.deviceName = fields.name;
    // The lists of devices go by it, and no machine tells it with each state.
    if (device.connected !== undefined) {
      const { isInProcessing, isInPVProcessing }: Pick<Ext, 'isInProcessing' | 'isInPVProcessing'> = ext;
      device.isInProcessing = isInPVProcessing ?? isInProcessing;
    }
    ext.emit('UPDATE_DEVICE_INFO', { ...device, instanceId: ext.instanceId }, fields);
    ext.processing.setupProcessingEvent(fields);
    if (fields.currentStatus === 'FINISH_PROCESS' || fields.currentStatus === 'CANCEL_PROCESS') {
      device.lastProcessingTime = Date.now();
    }
  }
}
