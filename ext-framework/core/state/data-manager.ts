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

/** The records of one extension. Changes of the two that the host shows are announced by events. */
export class DataManager {
  private readonly record: ExtData = {};
  private shownInfo: PlainRecord = {};
  private readonly device = shallowReactive<DeviceInfo>({});

  constructor(private readonly ext: DeviceExtBase) {}

  get data(): ExtData {
    return this.record;
  }

  /** Records are merged, lists are replaced. */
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

  /** The same record for as long as the extension lives. Fields that are written into it directly are not announced. */
  get deviceInfo(): DeviceInfo {
    return this.device;
  }

  set deviceInfo(fields: DeviceInfo) {
    const { device, ext } = this;
    // A device that has not recognised its laser head reports 0. The caller's record is corrected, too, as the caller goes
    // on using it.
    if (device.power && fields.power === 0) fields.power = device.power;
    // The host finds a machine by its serial number. Without it, the machine's job could no longer be stopped.
    if (device.snCode && 'snCode' in fields) fields.snCode ||= device.snCode;
    Object.assign(device, fields);
    // Native screens read `deviceName`, but when another phone has renamed the machine, most machines only report `name`.
    if (fields.name && fields.deviceName === undefined) device.deviceName = fields.name;
    // The device lists read this field, and machines don't report it with each state.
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
