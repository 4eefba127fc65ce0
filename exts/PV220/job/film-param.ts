/*
 * Prepares a film or garment print from the pictures of the whole design. getDTFParam is the
 * entry: it derives the layers from the settings, brings the pictures into the element's folder,
 * checks that they are there and only then writes the description. Garment pictures are turned on
 * the way, and placeOfFilm turns their position to match. The export must have filled
 * designImageData beforehand. The answer holds the film's part of the job and its single element.
 */
import { fittedSize } from '@/canvas/displays/bitmap/canvas-fit';
import { imageSize, writePicture } from '@/canvas/displays/bitmap/image-conversion';
import { loadImage } from '@/canvas/displays/bitmap/load-image';
import { releaseCanvas } from '@/canvas/displays/bitmap/plain-canvas';
import type { Logger } from '@/common/log';
import { writeWhole } from '@/common/whole-file';
import { copyFile } from '../../printer-core/folders';
import { filesOf, type PrinterFiles } from '../../printer-core/phone';
import { placeOnFilm, stripWidths } from '../../printer-core/side-strips';
import { uvFiles } from '../model/files';
import type { UvPrinter } from '../uv-printer';
import { roundRect } from './element-record';
import { assertArtifactsExist, type FilmElement, type FilmLayer } from './film-checks';
import type { FilmPictures } from './film-pictures';
import { assertWhole } from './kit-pictures';
import { flipCanvas, stretchTo } from './print-images';
import type { UvPrintSettings } from './print-settings';

const TAG = '[PV220][DTF]';
/** The path from the job's folder on. */
const ELEMENT = 'dtf/0';

/**
 * Gives at least one pass: a missing value, 0 and text that is no number all become 1, while the
 * text "3" becomes 3.
 */
const repeatsOf = (layers: unknown) => {
  const count = Number(layers ?? 1);
  return Number.isNaN(count) ? 1 : Math.max(1, count);
};

/** In the order in which they are printed. */
export function filmLayersOf(settings: UvPrintSettings, hasRetainedWhite: boolean): FilmLayer[] {
  const { inkMode = '', whiteInkLayer, whiteInkLayers, colorInkLayers } = settings;
  // The mode "W" prints white whatever the layer setting is, as nothing else would be left to
  // print.
  const hasWhite = inkMode === 'W' || whiteInkLayer !== 'none';
  // Each letter of the mode is one layer: "WC" gives white and then colour. With the white layer
  // set to "none", the same mode gives only colour.
  return [...inkMode].flatMap((ink): FilmLayer[] => {
    if (ink === 'C') {
      return [{ inkMode: ink, repeat: repeatsOf(colorInkLayers), imgName: 'source.png' }];
    }
    // Letters other than C and W add no layer.
    if (ink !== 'W' || !hasWhite) return [];
    const white = { inkMode: ink, repeat: repeatsOf(whiteInkLayers), imgName: uvFiles.whiteLayer } as const;
    return [{ ...white, ...(hasRetainedWhite && { nonReductionImgName: uvFiles.retainedWhite }) }];
  });
}

/** A garment lies the other way round, so the design is turned within the frame. */
function placeOfFilm({ mode, frameWidth = 0, frameHeight = 0 }: UvPrintSettings, pictures: FilmPictures) {
  const { x, y, width, height } = pictures;
  const place = { x, y, width, height };
  // Turning moves the far edges to the near side: in a frame 300 wide, a picture at x 20 with
  // width 100 goes to 300 - 20 - 100 = 180.
  if (mode !== 'DTG_PRINT') return roundRect(place);
  return roundRect({ ...place, x: frameWidth - x - width, y: frameHeight - y - height });
}

/** Puts the pictures where the printer looks for them, and answers what the printer has to be told about them. */
export async function getDTFParam(
  ext: UvPrinter,
  folder: string,
  logger: Logger,
): Promise<{ dtf: object; elements: FilmElement[] }> {
  const settings: UvPrintSettings = ext.currentModeData;
  // Partial, because the printer may hold no pictures yet.
  const pictures = ext.designImageData as Partial<FilmPictures>;
  if (!isComplete(pictures)) {
    throw new Error(`${TAG} designImageData 未就绪（未先执行 createdPrintSourceImage），无法组装 dtf 块`);
  }
  const { whiteLayerImgName, retainedWhiteImgName } = pictures;
  const layers = filmLayersOf(settings, Boolean(retainedWhiteImgName));
  // Must come before the check of the files, which looks in the folder that this fills.
  await bringPictures(ext, folder, pictures, settings.mode === 'DTG_PRINT');
  // A picture without a name is skipped when the pictures are brought, so a white layer would have
  // nothing to print. This error points to the settings that lead to it.
  if (!whiteLayerImgName && layers.some(({ inkMode }) => inkMode === 'W')) {
    throw new Error(
      `${TAG} 层描述包含白墨层但整图未产出 whiteLayer.png（检查 whiteInkLayer / binaryImg 配置）`,
    );
  }
  const names = layers.flatMap(({ imgName, nonReductionImgName }) => [imgName, nonReductionImgName]);
  const files = filesOf(ext);
  const phase = 'getDTFParam.layerImages';
  await assertArtifactsExist({ phase, files, logger, folder: `${folder}/${ELEMENT}`, names });
  const description = `${folder}/${ELEMENT}/description.json`;
  // Written after the check, so the description names only pictures that were found.
  await writeWhole(files, description, () => files.writeJSON(description, layers));
  const element: FilmElement = {
    index: 0,
    printPos: placeOfFilm(settings, pictures),
    reliefPara: {
      output_name: ELEMENT,
      imgName: `${ELEMENT}/source.png`,
      layerDes: `${ELEMENT}/description.json`,
    },
  };
  return { dtf: filmPart(settings, pictures, element), elements: [element] };
}

/**
 * The colour picture's name shows that the export has run. The names of the two white pictures may
 * still be empty, so users of them test for that.
 */
const isComplete = (pictures: Partial<FilmPictures>): pictures is FilmPictures => Boolean(pictures.imgName);

async function bringPictures(
  ext: UvPrinter,
  folder: string,
  { imgName, whiteLayerImgName, retainedWhiteImgName }: FilmPictures,
  isTurned: boolean,
): Promise<void> {
  const files = filesOf(ext);
  // The exported names vary, but the layers refer to fixed ones, so each picture is renamed on its
  // way.
  const pictures = [
    [imgName, 'source.png'],
    [whiteLayerImgName, uvFiles.whiteLayer],
    [retainedWhiteImgName, uvFiles.retainedWhite],
  ] as const;
  for (const [name, wantedName] of pictures) {
    if (!name) continue;
    const [source, target] = [`${folder}/dtf/${name}`, `${folder}/${ELEMENT}/${wantedName}`];
    // A turned picture has to be drawn anew, while the others are copied as they are and need no
    // canvas.
    if (isTurned) {
      const turned = await turnPicture(files, source);
      await writeWhole(files, target, () => files.write(target, turned));
    } else await copyFile(ext, source, target);
  }
}

async function turnPicture(files: PrinterFiles, path: string): Promise<Blob> {
  const bytes = await files.read2Buffer(path);
  // An empty answer is refused here, with the path in the message, before it is taken for a
  // picture.
  if (!bytes?.byteLength) throw new Error(`${TAG} read2Buffer failed: ${path}`);
  const picture = new Blob([bytes]);
  await assertWhole(picture);
  // The address keeps the picture in memory until it is revoked, which the `finally` does even if
  // loading or drawing fails.
  const address = URL.createObjectURL(picture);
  try {
    const image = await loadImage(address);
    // The canvas of an iPhone is smaller than the largest print.
    const whole = stretchTo(image, fittedSize(imageSize(image)));
    // Flipping both axes is a half turn. It must agree with the turned place in placeOfFilm, or
    // the picture and its position would no longer match.
    const turned = flipCanvas(whole, 'xy');
    const png = await writePicture(turned);
    // Up to three pictures are turned, so their memory is released at once.
    releaseCanvas(turned);
    return png;
  } finally {
    URL.revokeObjectURL(address);
  }
}

function filmPart(settings: UvPrintSettings, pictures: FilmPictures, element: FilmElement): object {
  // The defaults stand for a plain print: no strip beside the design, no white layer, and the
  // image itself printed.
  const { frameWidth, stripPosition = 'none', whiteInkLayer = 'none', imagePrinting = true } = settings;
  const { canvasWidth, canvasHeight, retainedWhiteImgName } = pictures;
  const place = placeOnFilm({
    frameWidth: frameWidth ?? 0,
    imageWidth: canvasWidth,
    ...{ stripPosition, edge: 0 },
  });
  // The pictures named here lie directly in "dtf" as they were exported, while the element refers
  // to the copies in "dtf/0", which are turned for a garment. Settings may come as text, so
  // numbers are converted: "0.5" is told as 0.5. The retained white picture is named only if there
  // is one.
  return {
    imgName: `dtf/${uvFiles.preLook}`,
    stripPosition: stripWidths(stripPosition),
    imagePrinting: Boolean(imagePrinting),
    whiteInkLayer: String(whiteInkLayer),
    whiteInkAirTime: Number(settings.whiteInkAirTime ?? 0),
    isExclusiveWhite: true,
    whiteLayerImgName: `dtf/${uvFiles.whiteLayer}`,
    ...(retainedWhiteImgName && { retainedWhiteLayerImgName: `dtf/${uvFiles.retainedWhite}` }),
    whiteEdgeReduction: Number(settings.whiteInkShrink ?? 0),
    canvasWidth,
    canvasHeight,
    multipleInk: [Number(settings.colorOfInkVolume ?? 1), Number(settings.whilehithOfInkVolume ?? 0.75)],
    maxFrameWidth: frameWidth ?? 300,
    ...place,
    syncInfo: { printNum: settings.frameNum ?? 1, thumbImgName: `dtf/${uvFiles.preLookThumb}` },
    elements: [element],
  };
}
