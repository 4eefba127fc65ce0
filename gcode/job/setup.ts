import { splitIntoCalls } from './kit-calls';
import { assertKitSuccess } from './kit-reply';
import type { MaskProcessor } from './mask';
import type { JobWorkspace } from './workspace';

export interface SetupOptions {
  folder: string;
  manifestName: string;
  /** Undefined for a frame, which follows the mask's rectangle instead. */
  mask?: MaskProcessor;
}

/** The kit's answer to the rendering; `breakPointCreateResult` is "NO" when the tabs could not be made. */
export type SetupResult = Record<string, unknown> & { breakPointCreateResult: string };

/**
 * Writes the side files and the manifest and has the kit render, widen and cut the element files. Fails when
 * a file is missing, when the job was stopped, and when there is a mask that could not be applied.
 */
export async function setupJob(
  job: JobWorkspace,
  { folder, manifestName, mask }: SetupOptions,
): Promise<SetupResult> {
  const { source, files } = job;
  const writeManifest = () => files.writeJson(folder + manifestName, source);
  if (source.breakPointData.length > 0) {
    files.addImgProcessTask(() => files.writeJson(`${folder}break-point.json`, source.breakPointData));
  }
  files.addImgProcessTask(() => files.writeJson(`${folder}svg-body.json`, source.svgBody));
  files.addImgProcessTask(writeManifest);
  await files.finishImgSave();

  const rendered = await renderSvgBodies(job, folder);
  const breakPointCreateResult = await applyCutSettings(job, folder);
  if (mask && (await cutByMask(job, mask))) await writeManifest();
  files.throwIfStopped();
  return { ...rendered, breakPointCreateResult };
}

function pixelsOf(image: Record<string, string>): number {
  const [, width, height] = / width="([\d.]+)" height="([\d.]+)"/.exec(Object.values(image)[0]!) ?? [];
  return Number(width) * Number(height) || 0;
}

async function renderSvgBodies({ platform, source, files }: JobWorkspace, folder: string) {
  const calls = splitIntoCalls(source.svgBody, pixelsOf);
  let answer: Record<string, unknown> | undefined;
  for (const [at, images] of calls.entries()) {
    files.throwIfStopped();
    const list = `${folder}${calls.length > 1 ? `svg-body-${at + 1}` : 'svg-body'}.json`;
    if (calls.length > 1) await files.writeJson(list, images);
    answer = await platform.zqm.zqmHandle('svgsJsonToPngSync', {
      paths: [
        { attributeName: 'pngDir', isAbsolutePath: false, value: folder },
        { attributeName: 'jsonPath', isAbsolutePath: false, value: list },
      ],
    });
    if (images.length > 0) assertKitSuccess(answer, 'The images of the job could not be rendered');
  }
  return answer;
}

/** Checks the tabs and widens the paths with kerf; when the kit fails, the job goes on without. */
async function applyCutSettings({ platform, source }: JobWorkspace, folder: string): Promise<string> {
  const { zqm, appDataPath, logger } = platform;
  let breakPointCreateResult = 'OK';
  try {
    if (source.breakPointData.length > 0) {
      const answer = await zqm.zqmHandle('CheckUnbreakSync', {
        JsonName: 'break-point.json',
        paths: [{ attributeName: 'inputDir', isAbsolutePath: false, value: folder }],
      });
      if (answer?.Result) breakPointCreateResult = String(answer.Result);
    }
    if (source.kerfData.length > 0) {
      await zqm.kerf({ kerfData: source.kerfData, dstDir: folder.replace(`${appDataPath}/`, '') });
    }
  } catch (error) {
    logger.error('break points or kerf failed:', error);
  }
  return breakPointCreateResult;
}

/** True when elements were cropped. Without its mask the job would burn what was masked out. */
async function cutByMask({ source }: JobWorkspace, mask: MaskProcessor): Promise<boolean> {
  const isCut = await mask.processMaskCutting();
  if (!isCut && mask.hasMaskInfo && source.elements.length > 0) {
    throw new Error('The mask could not be applied to the job.');
  }
  return isCut;
}
