/*
 * Builds the parameter object that a raster image processor reads for one print job. Both exported
 * functions choose a colour profile from the settings, let one shared builder lay out the common
 * fields, and then spread the image's fields over the result. The variant for the printer first
 * fills in defaults and adds fields that depend on the dialect. The variant for the phone takes
 * its settings as they come and also accepts a job without an image.
 */
import { hasRetainedWhite } from '../../printer-core/print-image';
import { placeOnFilm, stripWidths } from '../../printer-core/side-strips';
import { BASE_PROFILE, chooseProfile, printerProfileName } from './colour-profiles';
import { PrintFile } from './file-names';
import { inkVolume } from './ink-volume';
import { type DeviceModeData, withDefaults } from './print-settings';
import type { RipDialect } from './rip-dialect';

/** The pictures of a design, and where it lies on the film, in mm. */
export interface DesignImage {
  imgName: string;
  thumbImgName: string;
  imgNameList: string[];
  whiteLayerImgName: string;
  retainedWhiteImgName?: string;
  canvasWidth?: number;
  canvasHeight?: number;
  x?: number;
  y?: number;
  knife?: unknown[];
}

/** The printer and the phone that a job is made for. */
export interface PrintHost {
  clientId: string;
  isNozzleCompensate: boolean;
  isNozzleClosed: boolean;
  calibrationFilePath: string;
}

interface PrintJob {
  version: string;
  profile: string;
  taskType: string;
  isPRN: boolean;
  onlyWorkDes: boolean;
  /**
   * When this is left out or 0, the builder falls back to the volume in the settings, because it
   * joins the two with ||.
   */
  whiteInkVolume?: number;
  inkVolume?: object;
}

const SPOT_LAYER = 'w1';

/** The parameters for the raster image processor. The order of the fields is that of older files. */
function prnParam(settings: DeviceModeData, image: DesignImage | undefined, host: PrintHost, job: PrintJob) {
  // A missing frame width counts as 0, both for the placement and for maxFrameWidth.
  const { whiteInkLayer, stripPosition, frameWidth = 0 } = settings;
  const place = placeOnFilm({ frameWidth, imageWidth: image?.canvasWidth, stripPosition });
  return {
    version: job.version,
    clientId: host.clientId,
    time: String(Date.now()),
    printFilePath: PrintFile.HEAD,
    baseIccFileName: BASE_PROFILE,
    optionalIccFileName: job.profile,
    imagePrinting: settings.imagePrinting,
    whiteInkLayer,
    renderingIntent: settings.renderingIntent,
    whiteEdgeReduction: settings.whiteInkShrink,
    isNozzleCompensate: host.isNozzleCompensate,
    isNozzleClosed: host.isNozzleClosed,
    printingPrecision: { x: settings.xPrecision, y: settings.yPrecision },
    stripPosition: stripWidths(stripPosition),
    process: {
      speed: 1200,
      movePos: [10, 550],
      printOffset: place.printOffset,
      printNum: settings.frameNum,
    },
    printDataPara: {
      printMode: settings.direction,
      eclosion: settings.feathering,
      printPassNum: settings.passNum,
      colorNum: whiteInkLayer === 'none' ? 4 : 5,
      multipleInk: [settings.colorOfInkVolume, job.whiteInkVolume || settings.whilehithOfInkVolume],
      ...job.inkVolume,
    },
    calibrationFilePath: host.calibrationFilePath,
    taskType: job.taskType,
    isPRN: job.isPRN,
    inkjectDataSwitch: 1,
    onlyWorkDes: job.onlyWorkDes,
    knifeType: settings.knifeType,
    other: { test: 'test' },
    isExclusiveWhite: true,
    maxFrameWidth: frameWidth,
    printOffsetColorStrip: place.printOffsetColorStrip,
  };
}

/** For the printer's own raster image processor. */
export function printerPrnParam(
  told: DeviceModeData,
  image: DesignImage,
  host: PrintHost,
  { version, hasInkVolumes }: RipDialect,
  halfToningType: string,
): object {
  const settings = withDefaults(told);
  const isSpot = settings.whiteInkLayer.startsWith('spot-');
  // A layer named 'spot-…' is written as 'w1', and as that is not 'none', colorNum becomes 5. The
  // profile and the ink volumes are still worked out from the settings with the original name.
  const whiteInkLayer = isSpot ? SPOT_LAYER : settings.whiteInkLayer;
  const params = prnParam({ ...settings, whiteInkLayer }, image, host, {
    version,
    profile: printerProfileName(chooseProfile(settings)),
    taskType: 'RIP_PROCESSING',
    isPRN: false,
    onlyWorkDes: true,
    inkVolume: hasInkVolumes ? inkVolume(settings) : {},
  });
  const isRetainedWhite = hasRetainedWhite(settings);
  // Later spreads win: a field of the image replaces a parameter of the same name, and the empty
  // retainedWhiteImgName only stays when the image has no such key.
  return {
    ...params,
    ...(hasInkVolumes
      ? { isFourGears: settings.isFourGears, isRetainedWhite, isInkQuantity: false, halfToningType, z: 5 }
      : { isRetainedWhite }),
    retainedWhiteImgName: '',
    ...image,
  };
}

/** For the phone's own. */
export function phonePrnParam(
  settings: DeviceModeData,
  image: DesignImage | undefined,
  host: PrintHost,
  job: Pick<PrintJob, 'taskType' | 'isPRN' | 'whiteInkVolume'> & { onlyWorkDes?: boolean },
): object {
  const profile = chooseProfile(settings);
  // The job may replace onlyWorkDes, but version and profile stand after it, so it can't change
  // them.
  const params = prnParam(settings, image, host, { onlyWorkDes: false, ...job, version: '1.0.0', profile });
  return { ...params, ...image };
}
