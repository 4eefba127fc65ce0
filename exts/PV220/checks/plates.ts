import { askUntilTold } from '@/common/timing';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { AttachmentFirmwareId, PalletKind } from '../model/hardware';
import type { NozzlePlate } from '../model/nozzle-assets';
import type { UvInfo } from '../uv-info';
import type { UvPrinter } from '../uv-printer';

/** How far the plate may be from its place for rolls, in mm. */
const ROLL_PLATE_TOLERANCE = 2;

const knownPallets: readonly unknown[] = [PalletKind.BIG, PalletKind.SMALL, PalletKind.DTG];
export const isKnownPallet = (value: unknown): value is PalletKind => knownPallets.includes(value);

export const currentPrintMode = ({ currentModeData }: Pick<UvPrinter, 'currentModeData'>): string =>
  String(currentModeData.mode ?? '');

/** The plate that the printer has reported last. If there is none, the printer is asked. */
export async function getCurrentPallet(ext: UvPrinter): Promise<PalletKind> {
  const { pallet: cached } = ext.deviceInfo;
  if (isKnownPallet(cached)) return cached;
  try {
    // The plate may be exchanged while the answer is on its way.
    const { pallet } = await askTogether(ext, async () => {
      // Asks until the printer tells: if the garment plate isn't recognised, it is lifted as far as any other.
      const ask = () => ext.apis!.getPeripheralStatus<{ pallet?: unknown } | undefined>();
      const { pallet: told } = await askUntilTold(ask);
      return isKnownPallet(told) ? { pallet: told } : {};
    });
    if (isKnownPallet(pallet)) {
      ext.logInfo('[pv220] getCurrentPallet 回填', { cached, pallet });
      return pallet;
    }
    ext.logInfo('[pv220] getCurrentPallet 缓存与主动查询均无有效底板', { cached, pallet });
  } catch (error) {
    ext.logError('[pv220][dtg-dtf][debug] getCurrentPallet 主动查询失败，按 UNKNOWN 处理', error);
  }
  return PalletKind.UNKNOWN;
}

export async function isPalletInstalled(
  ext: UvPrinter,
  isBigOnly = false,
  isSmallOnly = false,
): Promise<boolean> {
  const pallet = await getCurrentPallet(ext);
  if (pallet === PalletKind.UNKNOWN) return false;
  if (isBigOnly) return pallet === PalletKind.BIG;
  return !isSmallOnly || pallet === PalletKind.SMALL;
}

/** Undefined until the printer has told its attachments. */
export const hasRotary = ({ extPluginData }: Pick<UvInfo, 'extPluginData'>): boolean | undefined =>
  extPluginData?.some(({ contentId }) => contentId === AttachmentFirmwareId.ROTARY);

/** Whether stand and laminator are attached, and the plate between them is at its place for printing. */
export async function isRollPlateReady(ext: UvPrinter): Promise<boolean> {
  const { extPluginData = [], rollerMaterialYPos, rollerMaterialZPos } = ext.deviceInfo;
  const isThere = (id: string) => extPluginData.some(({ contentId }) => contentId === id);
  if (!isThere(AttachmentFirmwareId.ROLLER) || !isThere(AttachmentFirmwareId.LAMINATOR)) return false;
  try {
    const { y, z } = await ext.apis!.getAxisPosition<{ y?: unknown; z?: unknown }>();
    const isAt = (value: unknown, target: unknown) =>
      Number.isFinite(value) &&
      Number.isFinite(target) &&
      Math.abs(Number(value) - Number(target)) <= ROLL_PLATE_TOLERANCE;
    return isAt(y, rollerMaterialYPos) && isAt(z, rollerMaterialZPos);
  } catch (error) {
    ext.logError('[pv220][nozzle] isRollPlateReady error', error);
    return false;
  }
}

const palletOf = { big: PalletKind.BIG, small: PalletKind.SMALL, dtg: PalletKind.DTG } as const;

export async function verifyPlateMatch(ext: UvPrinter, plate: NozzlePlate): Promise<boolean> {
  if (plate === 'roll') return isRollPlateReady(ext);
  return (await getCurrentPallet(ext)) === palletOf[plate];
}
