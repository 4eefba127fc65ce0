import { isRecord } from '@/common/records';
import { AttachmentFirmwareId } from '../model/hardware';
import { logPushHandler } from '../push/trace';
import type { PushData, UvPrinter } from '../uv-printer';

/** Something was plugged on or taken off: the printer lists it with its own firmware. */
export async function accessoryStatusHandler(ext: UvPrinter, data: PushData): Promise<void> {
  logPushHandler(ext, 'accessoryStatusHandler', data);
  const { device } = ext;
  const info = await ext.apis!.deviceInfo<object>();
  if (ext.device === device) ext.updateDeviceInfo(info);
}

export function accessoryUpgradeProgressHandler(ext: UvPrinter, data: PushData): void {
  logPushHandler(ext, 'accessoryUpgradeProgressHandler', data);
  ext.firmware?.feedAccessoryUpgradeProgress(data.info ?? data);
}

export function accessoryMessageHandler(ext: UvPrinter, data: PushData): void {
  logPushHandler(ext, 'accessoryMessageHandler', data);
  ext.accessories?.purifier.onAccessoryMessageReport();
}

export function accessoryThermalReportHandler(ext: UvPrinter, data: PushData): void {
  logPushHandler(ext, 'accessoryThermalReportHandler', data);
  const { code: thermalStatus } = isRecord(data) && isRecord(data.info) ? data.info : {};
  if (thermalStatus === undefined) return;
  const extPluginData = ext.deviceInfo.extPluginData?.map((plugin) =>
    plugin.contentId === AttachmentFirmwareId.LAMINATOR
      ? { ...plugin, info: { ...plugin.info, thermalStatus } }
      : plugin,
  );
  if (extPluginData) ext.updateDeviceInfo({ extPluginData });
}
