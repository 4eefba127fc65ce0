/*
 * Works an element's effects into its depth.png by way of the kit, and puts the old heights back
 * when that fails. bakeDepth reads and checks the picture, writes the parameter file, has the kit
 * run on the element's folder and judges the answer by its code. On true the heights carry the
 * effects, and bakedSettings has the neutral values that go with them. On false the effects are
 * still to be applied while slicing.
 */
import type { Logger } from '@/common/log';
import { askTwice } from '@/common/timing';
import { writeWhole } from '@/common/whole-file';
import type { PrinterFiles, PrintKit } from '../../printer-core/phone';
import { uvFiles } from '../model/files';
import { assertWhole } from './kit-pictures';
import type { ElementSettings } from './print-settings';
import { chamferModeOf, chamferRadiusOf } from './slice-param';

interface WarpBake {
  kit: PrintKit;
  files: Pick<PrinterFiles, 'read2Blob' | 'removeSync' | 'write' | 'writeJSON'>;
  logger: Logger;
  /** The element's folder. */
  folder: string;
  settings: ElementSettings;
  depthNormalize: boolean;
  mmToPx: number;
}

const isWanted = (value?: number): value is number => Number.isFinite(value) && value! > 0;

/**
 * A missing or 'vertical' edge is no effect, and bilateral smoothing counts only when it is
 * exactly true. Ink saving must be finite and above 0, so 0 or NaN alone never starts the kit.
 */
function hasEffects({ smoothness, inverted, edgeChamfer, enableBilateralSmooth, saveInk }: ElementSettings) {
  const hasEdge = edgeChamfer && edgeChamfer !== 'vertical';
  return Boolean(smoothness || inverted || hasEdge || enableBilateralSmooth === true || isWanted(saveInk));
}

/** The settings after their effects were worked into the heights, so that they aren't applied twice. */
export const bakedSettings = {
  smoothness: 0,
  inverted: false,
  edgeChamfer: 'vertical',
  edgeWidth: 0,
} as const;

/** Has the kit work the effects into the picture of the heights. Answers whether that was done. */
export async function bakeDepth(bake: WarpBake): Promise<boolean> {
  const { kit, files, logger, folder, settings, depthNormalize, mmToPx } = bake;
  if (!kit.pv220WarpDepthPngSync || !hasEffects(settings)) return false;
  const {
    smoothness = 0,
    inverted = false,
    enableBilateralSmooth,
    bilateralEdgeThreshold = 0,
    saveInk,
  } = settings;
  // Input and output are the same file, so a successful run overwrites the only heights in the
  // folder.
  const layer = {
    image_name: 'source.png',
    depth_name: 'depth.png',
    mask_name: '',
    output_name: 'depth.png',
    smoother: smoothness,
    depth_normalize: depthNormalize,
    invert_depth: inverted,
    ...(enableBilateralSmooth === true && {
      enable_bilateral_smooth: true,
      bilateral_edge_threshold: Math.trunc(bilateralEdgeThreshold) || 0,
    }),
    ...(isWanted(saveInk) && { save_ink: saveInk }),
  };
  const jsonPath = `${folder}/${uvFiles.warpDepthParam}`;
  const path = `${folder}/depth.png`;
  // Must come before the kit runs, since this copy is what the catch below writes back. It stands
  // outside the try: a picture that stays unreadable makes bakeDepth reject instead of answering
  // false.
  const heights = await askTwice(async () => {
    const picture = await files.read2Blob(path);
    await assertWhole(picture);
    return picture;
  });
  try {
    await files.writeJSON(jsonPath, [
      {
        input_dir: '',
        output_dir: '',
        chamfer_mode: chamferModeOf(settings),
        chamfer_radius: chamferRadiusOf(settings, mmToPx),
        layer_parameters: [layer],
      },
    ]);
    const root = `${folder}/`;
    const answer = await kit.pv220WarpDepthPngSync({ inputRoot: root, jsonPath, outputRoot: root });
    // Any other answer, even undefined, is thrown so that a refusal by the kit is rolled back like
    // a crash.
    if ((answer as { code?: number } | undefined)?.code === 0) return true;
    throw answer;
  } catch (error) {
    logger.warn('pv220WarpDepthPngSync failed, fallback to slice-side effects', error);
    // The kit may have changed the heights before it failed. An inverted relief would then be inverted back.
    await writeWhole(files, path, () => files.write(path, heights));
    return false;
  }
}
