import { uuid } from '@/common/ids';
import { assertDone } from '@/common/whole-file';
import type { FileHelper } from '../../contract/file-service';

const IMAGE_FOLDER = '/canvasSource/';
const IMAGE_AREA = 'temporary';

/** How the canvas is exported for a job. */
export const jobExportOptions = {
  vectorScaleNum: 30,
  excludeOutSide: true,
  // Nobody expects to be burnt what he has hidden.
  excludeHidden: true,
  exportVectorPathWhenFill: true,
  vectorAsNoFill: true,
  pathOptions: { optimizePathInterpolation: true, keepCurve: true },
} as const;

/** Writes exported images to files, as they would fill the memory of the page. The last export's go first. */
export function createImageExporter(files: FileHelper): (pixels: BodyInit) => Promise<string> {
  const emptied = files.deleteDictory(IMAGE_AREA, IMAGE_FOLDER).catch(() => undefined);
  return async (pixels) => {
    await emptied;
    const { result, filePath } = await files.saveFileWithFetch(IMAGE_AREA, IMAGE_FOLDER + uuid(), pixels);
    // A full phone keeps a part of them, which would be burnt as the whole picture.
    assertDone(result);
    return filePath;
  };
}
