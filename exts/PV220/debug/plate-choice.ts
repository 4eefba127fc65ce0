import { computed, ref } from 'vue';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { type MeshSize, PalletKind } from '../model/hardware';
import { DEFAULT_SCAN_DPI } from '../model/open-constants';
import { defaultCisCalibration } from '../model/sensor-calibration';
import { findScanEntry } from '../scan/common-calibration';
import { CisScanMode } from '../scan/scan-modes';
import type { ScanPositions } from '../scan/scan-session';

export const palletLabels: Readonly<Record<PalletKind, string>> = {
  [PalletKind.UNKNOWN]: 'UNKNOWN',
  [PalletKind.BIG]: 'BIG（大底板）',
  [PalletKind.SMALL]: 'SMALL（小底板）',
  [PalletKind.DTG]: 'DTG',
};
const modeOfPallet: Readonly<Partial<Record<PalletKind, CisScanMode>>> = {
  [PalletKind.BIG]: CisScanMode.LARGE_BOARD,
  [PalletKind.SMALL]: CisScanMode.SMALL_BOARD,
  [PalletKind.DTG]: CisScanMode.LARGE_BOARD,
};

/** The built-in places for a scan. The printer's own calibration may have others. */
export const scanEntryOf = (mode: CisScanMode): ScanPositions =>
  findScanEntry(defaultCisCalibration(), mode) as ScanPositions;

/** Where and how the sensor scans, as one line each. */
function describeEntry({ movePos, scanPara }: ScanPositions): { places: string; parameters: string } {
  const places = Object.entries(movePos).flatMap(([name, place]) => {
    if (typeof place !== 'object' || place === null) return [];
    const { x = 0, y = 0 } = place as { x?: number; y?: number };
    return [`${name}=(${x},${y})`];
  });
  const { length = '--', speed = '--', dpi = DEFAULT_SCAN_DPI } = scanPara;
  return { places: places.join('; '), parameters: `length=${length} speed=${speed} dpi=${dpi}` };
}

export type PlateChoice = ReturnType<typeof usePlateChoice>;

/** The plate that lies in the printer, and what a scan of it is for. */
export function usePlateChoice(ext: UvPrinterExt) {
  /** Undefined until it has been read. */
  const pallet = ref<PalletKind>();
  const scanMode = computed(() => modeOfPallet[pallet.value ?? PalletKind.UNKNOWN]);

  return {
    pallet,
    scanMode,
    processingMode: ref('UV_PRINT'),
    meshSize: ref<MeshSize>(),
    entry: computed(() => describeEntry(scanEntryOf(scanMode.value ?? CisScanMode.SMALL_BOARD))),
    async refresh(): Promise<void> {
      try {
        pallet.value = await ext.getCurrentPallet();
      } catch (error) {
        ext.logError('[pv220][debug] refreshPallet failed', error);
        pallet.value = PalletKind.UNKNOWN;
      }
    },
    /** For steps that need to know the plate. */
    requireMode(): CisScanMode {
      if (scanMode.value) return scanMode.value;
      throw new Error('请先执行 S2 底板检测（未检测到底板，无法推导 scanMode）');
    },
  };
}
