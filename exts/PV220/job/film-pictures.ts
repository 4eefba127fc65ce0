/*
 * Has the kit of the printer draw the whole design into the dtf folder of a job, and returns the
 * names, place and size of the pictures. exportFilmPictures checks what the kit needs, then makes
 * up to two attempts, each after a call of clear. An attempt writes the request as a JSON file,
 * calls the kit, turns its answer into FilmPictures through readMeta and toFilmPictures, and
 * checks the named files. The caller gets a result only after that check has passed, and otherwise
 * an error.
 */
import type { Logger } from '@/common/log';
import { isRecord, type PlainRecord } from '@/common/records';
import { writeWhole } from '@/common/whole-file';
import { drawApart } from '../../printer-core/draw-apart';
import { filesOf, printKitOf } from '../../printer-core/phone';
import { pictureOptions } from '../../printer-core/print-image';
import { uvFiles } from '../model/files';
import { whiteRangeToken } from '../model/print-parameters';
import type { UvPrinter } from '../uv-printer';
import { MM_PER_INCH } from './export-scale';
import { assertArtifactsExist } from './film-checks';
import { numberOr, roundMm, type UvPrintSettings } from './print-settings';

/** The whole design in pictures. Names are those in the folder of the film; lengths in mm. */
export interface FilmPictures {
  imgName: string;
  thumbImgName: string;
  /**
   * Holds imgName alone.
   */
  imgNameList: string[];
  /** Empty when there is none, as below. */
  whiteLayerImgName: string;
  retainedWhiteImgName: string;
  /**
   * Both canvas lengths are width and height after roundMm; the two below stay unrounded.
   */
  canvasWidth: number;
  canvasHeight: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

const TAG = '[PV220][DTF]';
const PICTURE_DPI = 300;
/**
 * Counts the first attempt too, so one failure is followed by one more try.
 */
const ATTEMPTS = 2;

/**
 * Builds what the kit reads from optConfig.json. In objShot the order matters: trimByArea stands
 * after the spread and wins over pictureOptions, while forceVisible stands before it and can be
 * overridden by it.
 */
function pictureRequest(settings: UvPrintSettings, query: readonly string[], canvasId: string): object {
  const { frameWidth = 0, frameHeight = 0, inkMode, whiteInkLayer } = settings;
  const picture = pictureOptions(settings, PICTURE_DPI / MM_PER_INCH);
  return {
    query: query.length ? query : 'all',
    ...picture,
    worldSize: { width: frameWidth, height: frameHeight },
    objShot: { forceVisible: true, ...picture.objShot, trimByArea: 'viewport' },
    binaryImg: {
      enabled: true,
      bitmapAreaType: inkMode === 'W' ? 'content' : whiteRangeToken(whiteInkLayer || undefined),
      bgStyle: 'transparent',
      style: 'white',
    },
    nonReductionImg: { enabled: false, areaType: 'none' },
    canvas_id: canvasId,
  };
}

interface FilmExport {
  ext: UvPrinter;
  /** The folder of the job, in which the pictures get a folder of their own. */
  folder: string;
  /** The displays to draw; empty for all. */
  query: readonly string[];
  logger: Logger;
  /** Removes what is left of other designs. */
  clear(): Promise<unknown>;
}

/** Has the kit draw the whole design. If something is missing then, it is drawn once more. */
export async function exportFilmPictures(request: FilmExport): Promise<FilmPictures> {
  const { ext, folder, query, logger, clear } = request;
  // Both checks stand before the loop, as a second attempt could not bring a missing path or kit
  // method.
  if (!ext.vyxFilePath) throw new Error(`${TAG} vyxFilePath 为空，无法出整图`);
  if (!printKitOf(ext).exportPrintImg) {
    throw new Error(`${TAG} zqm.exportPrintImg 不存在，原生桥未接入或未注入`);
  }
  logger.log('exportDtfPrintSourceImages.start', folder, query.length || 'all');
  // The loop has no condition of its own: it ends by the return, or by the throw after the last
  // attempt.
  for (let attempt = 1; ; attempt++) {
    // Stands outside the try, so a failure to clear ends the export at once instead of costing an
    // attempt.
    await clear();
    try {
      const pictures = await drawOnce(request);
      logger.log('exportDtfPrintSourceImages.done', pictures);
      return pictures;
    } catch (error) {
      if (attempt === ATTEMPTS) throw error;
      logger.warn(`整图产物自检未通过，重出一次（第 ${attempt}/${ATTEMPTS} 次失败）`, folder, error);
    }
  }
}

async function drawOnce({ ext, folder, query, logger }: FilmExport): Promise<FilmPictures> {
  const files = filesOf(ext);
  const { canvasId, vyxFilePath: vyxFile } = ext;
  const outputDir = `${folder}/dtf`;
  const request = pictureRequest(ext.currentModeData, query, canvasId);
  // The kit draws into the folder that drawApart hands over, and the request must lie there before
  // the call, because the kit is given only its path. The check further down looks in outputDir.
  const answer = await drawApart(ext, outputDir, async (drawn) => {
    const optConfig = `${drawn}/optConfig.json`;
    await writeWhole(files, optConfig, () => files.writeJSON(optConfig, request));
    return printKitOf(ext).exportPrintImg!({ vyxFile, outputDir: drawn, optConfig });
  });
  const meta = readMeta(answer, `（query=${query.length || 'all'}, canvasId=${canvasId}）`);
  // A missing rawColor is no failure yet: toFilmPictures falls back to the default name, and the
  // check of the files decides.
  if (typeof meta.rawColor !== 'string') {
    const start = JSON.stringify(meta).slice(0, 600);
    logger.warn('exportPrintImg 返回的 meta 没有 rawColor，按默认图名 preLook.png 继续自检', start);
  }
  const pictures = toFilmPictures(meta);
  const { imgName, whiteLayerImgName, retainedWhiteImgName, width, height } = pictures;
  // An answer without a size doesn't name the pictures of white ink either.
  if (!(width > 0 && height > 0)) throw new Error(`${TAG} exportPrintImg 没有返回图像尺寸`);
  const names = [imgName, whiteLayerImgName, retainedWhiteImgName];
  await assertArtifactsExist({
    phase: 'exportDtfPrintSourceImages',
    files,
    logger,
    folder: outputDir,
    names,
  });
  return pictures;
}

/**
 * Looks for a failure on three levels: a code other than 0, a meta text that is not JSON, and an
 * error told within the meta. An absent answer passes as an empty record, whose size of 0 then
 * makes drawOnce fail.
 */
function readMeta(answer: unknown, source: string): PlainRecord {
  const { code, message, data } = (answer ?? {}) as { code?: number; message?: string; data?: PlainRecord };
  if (code) throw new Error(`${TAG} exportPrintImg 原生返回失败 code=${code}: ${message}`);
  let meta = data?.data;
  try {
    if (typeof meta === 'string') meta = JSON.parse(meta);
  } catch (error) {
    throw new Error(`${TAG} exportPrintImg meta 解析失败: ${error}`);
  }
  const told = isRecord(meta) ? meta : {};
  if (told.error) throw new Error(`${TAG} exportPrintImg 算法返回错误: ${told.error}${source}`);
  return told;
}

function toFilmPictures(meta: PlainRecord): FilmPictures {
  // An empty name takes the fallback as well, which ?? would not do.
  const nameOf = (name: string, fallback = '') => String(meta[name] || fallback);
  const [x, y, width, height] = ['x', 'y', 'width', 'height'].map((name) => numberOr(meta[name], 0)) as [
    number,
    number,
    number,
    number,
  ];
  const imgName = nameOf('rawColor', uvFiles.preLook);
  return {
    imgName,
    thumbImgName: nameOf('thumb', uvFiles.preLookThumb),
    imgNameList: [imgName],
    whiteLayerImgName: nameOf('whiteLayer'),
    retainedWhiteImgName: nameOf('retainedWhite'),
    canvasWidth: roundMm(width),
    canvasHeight: roundMm(height),
    ...{ x, y, width, height },
  };
}
