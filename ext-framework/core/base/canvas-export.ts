import { uuid } from '@/common/ids';
import { assertDone } from '@/common/whole-file';
import type { DeviceInfo } from '../../contract/device-info';
import type { FileHelper } from '../../contract/file-service';
import { machineFolder } from '../files/machine-folder';

const IMAGE_AREA = 'temporary';

/** How the canvas is exported for a job. */
export const jobExportOptions = {
  vectorScaleNum: 30,
  excludeOutSide: true,
  // Hidden elements must not be burnt.
  excludeHidden: true,
  exportVectorPathWhenFill: true,
  vectorAsNoFill: true,
  pathOptions: { optimizePathInterpolation: true, keepCurve: true },
} as const;

const OPAQUE = 255;

/**
 * Gives half transparent pixels the colour that they would have on white material. The phone's kit reads colour and
 * transparency separately, so dithered pictures would burn too dark there, or not at all.
 */
function layOnWhite(pixels: Uint8ClampedArray): void {
  for (let at = 0; at < pixels.length; at += 4) {
    const alpha = pixels[at + 3]!;
    if (alpha === OPAQUE) continue;
    for (let channel = at; channel < at + 3; channel++) {
      pixels[channel] = OPAQUE - ((OPAQUE - pixels[channel]!) * alpha) / OPAQUE;
    }
    if (alpha) pixels[at + 3] = OPAQUE;
  }
}

interface Machine {
  readonly id: string;
  readonly deviceInfo: DeviceInfo;
  readonly fileHelper: FileHelper;
}

/**
 * Writes exported images to files, as they would fill the memory of the page. The machine's last images are removed first,
 * but not those of other machines, whose jobs may still need them.
 */
export function createImageExporter(
  machine: Machine,
): (pixels: Uint8ClampedArray<ArrayBuffer>) => Promise<string> {
  const files = machine.fileHelper;
  const folder = `/canvasSource-${machineFolder(machine).replace('/', '-')}/`;
  const emptied = files.deleteDictory(IMAGE_AREA, folder).catch(() => undefined);
  return async (pixels) => {
    layOnWhite(pixels);
    await emptied;
    const { result, filePath } = await files.saveFileWithFetch(IMAGE_AREA, folder + uuid(), pixels);
    // A full phone may write only a part of the image, which would then be burnt as the whole one.
    assertDone(result);
    return filePath;
  };
}
