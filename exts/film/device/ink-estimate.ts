import type { FilmPrinter } from '../film-printer';
import { PrintFile } from '../rip-files/file-names';

interface PrintInfo {
  totalPdFileNum?: number;
  frameNum?: number;
  estimatedInk?: { color: number; white: number };
}

/** The least ink that is used for a colour. */
const LEAST_COLOUR = 0.01;

const cut = (amount: number) => Math.floor(amount * 100) / 100;

export function estimateInk(volumes: Readonly<Record<string, number>>, frames = 1) {
  const { W: white = 0, ...colours } = volumes;
  const colour = Object.values(colours).reduce((sum, amount) => sum + Number(amount), 0);
  return {
    color: Math.max(cut(colour * frames), LEAST_COLOUR),
    white: Math.max(cut(white * frames), 0),
  };
}

/** Lets the phone make the print's data only to learn how much ink it needs. Without that the volume stays unknown. */
export async function computeInkVolume(ext: FilmPrinter): Promise<void> {
  const { processUtils, processor, fileHelper } = ext;
  const printInfo = () => (ext.reactiveData.printInfo ?? {}) as PrintInfo;
  if (!processUtils.previewImagePath || !printInfo().totalPdFileNum) {
    ext.showToast('warning', 'device.pv210.progress_please_wait');
    return;
  }
  await processUtils.createPrnParamJson({ isPRN: false, taskType: 'RIP' });
  const { code } = await processor.generatePrnOrPd('prx', `${ext.commonPath}/${PrintFile.PRINT}`);
  if (code !== 0) return;
  const { inkVolume = {} } = await fileHelper.read2JSON<{ inkVolume?: Record<string, number> }>(
    ext.printInfoPath,
  );
  const estimatedInk = estimateInk(inkVolume, printInfo().frameNum);
  ext.updateReactiveData('printInfo', { ...printInfo(), estimatedInk });
}
