import { failureRecord } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import { askTogether, updateMeanwhile } from '@/ext-framework/core/reports/ask-together';
import { AttachmentFirmwareId } from '../model/hardware';
import { logPushHandler } from '../push/trace';
import type { UvInfo } from '../uv-info';
import type { PushData, UvPrinter } from '../uv-printer';

const ASK_AGAIN_MS = 3000;

type AskedParts = 'apis' | 'device' | 'updateDeviceInfo' | 'logError' | 'off' | 'on';

/** Called when an accessory was attached or removed. */
export function accessoryStatusHandler(ext: UvPrinter, data: PushData): Promise<void> {
  logPushHandler(ext, 'accessoryStatusHandler', data);
  return renewAccessories(ext);
}

/** The printer lists its accessories together with its own firmware. Answers whether it has told them. */
export async function readAccessories(ext: Pick<UvPrinter, AskedParts>): Promise<boolean> {
  const { device } = ext;
  try {
    // When two accessories are attached, the answer for the first one may come last.
    await askTogether(ext, () => ext.apis!.deviceInfo<UvInfo>());
    return true;
  } catch (error) {
    ext.logError('readAccessories', failureRecord(error));
    // From now on the accessories are unknown: the plate's carriage must not run into one.
    if (ext.device === device) updateMeanwhile(ext, { extPluginData: undefined });
    return false;
  }
}

export async function renewAccessories(ext: Pick<UvPrinter, AskedParts>): Promise<void> {
  const { device } = ext;
  while (device && ext.device === device && !(await readAccessories(ext))) await sleep(ASK_AGAIN_MS);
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
  if (extPluginData) updateMeanwhile(ext, { extPluginData });
}
