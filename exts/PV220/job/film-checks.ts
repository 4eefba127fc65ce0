/*
 * Stops a film or garment print before the raster image processor is given incomplete input.
 * assertDtfRipSourceReady goes through the elements, reads each one's layer description and has
 * assertArtifactsExist look for the files it names. Both answer nothing when all is well and throw
 * otherwise.
 */
import type { Logger } from '@/common/log';
import type { PrinterFiles } from '../../printer-core/phone';

const TAG = '[PV220][DTF]';

/** The whole design as one element. Paths from the job's folder on. */
export interface FilmElement {
  index: number;
  printPos: { x: number; y: number; width: number; height: number };
  reliefPara: { output_name: string; imgName: string; layerDes: string };
}

/**
 * One pass of ink. The picture names are relative to the element's output folder, not to the
 * job's.
 */
export interface FilmLayer {
  inkMode: 'W' | 'C';
  repeat: number;
  imgName: string;
  nonReductionImgName?: string;
}

interface Check {
  phase: string;
  files: Pick<PrinterFiles, 'exists' | 'read2JSON'>;
  logger: Logger;
  folder: string;
}

/** The printer's raster image processor crashes when a picture is missing. */
export async function assertArtifactsExist({
  phase,
  files,
  logger,
  folder,
  names,
}: Check & { names: readonly (string | undefined)[] }): Promise<void> {
  // Gathered over all names before throwing, so that one error lists everything that is missing.
  const missing: string[] = [];
  // Several layers may use the same picture, which is then looked for once.
  for (const name of new Set(names)) {
    if (!name) continue;
    // A failing lookup counts as a missing file: the check goes on with the other names and still
    // ends in an error.
    const isThere = await files.exists(`${folder}/${name}`).catch((error) => {
      logger.warn(`${phase}.existsThrew`, name, error);
      return false;
    });
    if (!isThere) missing.push(name);
  }
  if (!missing.length) {
    logger.log(`${phase}.artifactsOk`);
    return;
  }
  const text = 'DTF/DTG 产物缺失，中止本轮出图（继续下去下位机 RIP 会读空图并崩进程）';
  logger.error(text, 'step:artifactMissing', missing);
  throw new Error(`${TAG} ${phase}: 产物缺失 ${missing.join(', ')}（baseDir=${folder}）`);
}

export async function assertDtfRipSourceReady(
  elements: readonly FilmElement[],
  { files, logger, folder }: Omit<Check, 'phase'>,
): Promise<void> {
  if (!elements.length) throw new Error(`${TAG} dtfElements 为空（层描述尚未生成），不能进 RIP`);
  for (const { reliefPara } of elements) {
    const { layerDes, output_name } = reliefPara ?? {};
    if (!layerDes || !output_name) {
      throw new Error(`${TAG} dtfElements.reliefPara 缺 layerDes / output_name，不能进 RIP`);
    }
    const check = { files, logger };
    // Must come before the reading, so that a missing description is reported as such.
    await assertArtifactsExist({ ...check, phase: 'ripPreflight.layerDes', folder, names: [layerDes] });
    // A description that holds null is treated like an empty list, and both are refused.
    const layers = (await files.read2JSON<FilmLayer[] | null>(`${folder}/${layerDes}`)) ?? [];
    if (!layers.length) throw new Error(`${TAG} 层描述为空: ${layerDes}（RIP 会拿不到任何图层）`);
    // With the output folder "dtf/0", the layer picture "source.png" is looked for at
    // "dtf/0/source.png" in the job's folder.
    await assertArtifactsExist({
      ...check,
      phase: 'ripPreflight.layerImages',
      folder: `${folder}/${output_name}`,
      names: layers.flatMap(({ imgName, nonReductionImgName }) => [imgName, nonReductionImgName]),
    });
  }
}
