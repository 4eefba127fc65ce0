/*
 * Runs the stitched scan picture through a further pass of the scan algorithm and returns the
 * result as a JPEG blob, after writing it over the stitched file too. The picture goes through an
 * input and an output folder below the scan resource path, which are cleared before and after the
 * pass. A cancellation is passed on, while other failures during the pass give null, so the caller
 * can go on with the stitched picture.
 */
import { filesOf } from '../../printer-core/phone';
import { acbsEnhancement } from '../model/open-constants';
import { isCancellation } from '../motion/cancellation';
import type { UvPrinter } from '../uv-printer';
import { SCAN_TAG as TAG } from './scan-algorithm';
import { CisProcessMode, type CisScanMode } from './scan-modes';
import type { ScanSession } from './scan-session';

const { isOn, exposure, inputFolder, outputFolder, pictureName } = acbsEnhancement;
const KEPT = '.keep';

export const toJpeg = (bytes: BlobPart): Blob => new Blob([bytes], { type: 'image/jpeg' });

/**
 * Has the phone's kit make the picture of a plate clearer. Null when it can't, as the picture is good enough without that.
 */
export async function enhancePicture(
  ext: UvPrinter,
  session: ScanSession,
  scanMode: CisScanMode,
): Promise<Blob | null> {
  if (!isOn) {
    ext.logInfo(`${TAG} ACBS enhancement disabled, skipping`);
    return null;
  }
  const { fileStorage, configManager } = session;
  const root = ext.cisScanResPath;
  const stitchedRel = configManager.get('outputPath');
  const stitchedAbs = `${root}/${stitchedRel}`;
  const [input, output] = [`${root}/${inputFolder}`, `${root}/${outputFolder}`];
  const clear = () => Promise.all([fileStorage.deleteDir(input), fileStorage.deleteDir(output)]);
  ext.logInfo(`${TAG} ACBS enhancement start`, { exposure, scanMode, stitchedRel });
  try {
    const files = filesOf(ext);
    await clear();
    await fileStorage.copyFile(stitchedAbs, `${input}/${pictureName}`);
    // The clearing has removed the output folder, so an empty file is put there before the
    // algorithm gets its path.
    await files.writeData(`${output}/${KEPT}`, new Uint8Array());
    if (!(await fileStorage.exists(`${input}/${pictureName}`))) {
      throw new Error(`ACBS input image not ready: ${input}/${pictureName}`);
    }
    // The algorithm gets the bare folder names, while the file calls here take paths that begin
    // with the root.
    const parameters = {
      ...{ processMode: CisProcessMode.GET_ACBS_IMAGE, scanMode, exposure },
      ...{ inputPath: inputFolder, outputPath: outputFolder },
    };
    const bytes = await session.withTempConfigs(parameters, async () => {
      await session.cancellable.guard(() => session.invokeCisAlgo());
      return files.read2Buffer(`${output}/${await resolveAcbsOutputName(ext, session, output)}`);
    });
    await files.writeData(stitchedAbs, bytes).catch((err) => {
      ext.logWarn(`${TAG} ACBS 写回失败（增强图仍生效，仅落盘未同步）`, { stitchedAbs, err });
    });
    ext.logInfo(`${TAG} ACBS enhancement done`, { blobSize: bytes.byteLength, writtenBackTo: stitchedAbs });
    return toJpeg(bytes);
  } catch (error) {
    // If a cancellation ended in null as well, a cancelled scan would go on with the unenhanced
    // picture.
    if (isCancellation(error)) throw error;
    ext.logError(`${TAG} ACBS enhancement failed, fallback to raw stitched image`, error);
    return null;
  } finally {
    // A failed clearing is ignored, as it would otherwise replace the picture or the error already
    // on its way out.
    await clear().catch(() => undefined);
  }
}

/** Some kits give their picture a name of their own. */
async function resolveAcbsOutputName(
  ext: UvPrinter,
  { fileStorage }: ScanSession,
  folder: string,
): Promise<string> {
  if (await fileStorage.exists(`${folder}/${pictureName}`)) return pictureName;
  const listing = (await fileStorage.listDir(folder).catch(() => null)) ?? [];
  // With a listing of ".keep" and "out.PNG", this finds "out.PNG".
  const found = listing.find((name) => name !== KEPT && /\.(jpe?g|png|bmp)$/i.test(name));
  if (!found) throw new Error(`ACBS output missing in ${folder} (listing=${JSON.stringify(listing)})`);
  ext.logWarn(`${TAG} ACBS output name differs from input`, { expected: pictureName, found });
  return found;
}
