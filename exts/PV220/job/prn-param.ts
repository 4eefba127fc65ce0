/*
 * Turns the settings, the printer's data and the prepared elements of a job into one nested
 * parameter object. What several parts need is worked out first, in prnParam, and handed down as a
 * Look, so that the parts can not disagree about slice height or splitting. A general part and a
 * part with the print data follow for both kinds of job, then either the film part, which the
 * caller supplies, or the UV part with the elements. Nothing is stored or sent here, and missing
 * settings are replaced by defaults on the way.
 */
import { uvFiles } from '../model/files';
import { UvSku } from '../model/hardware';
import { ECLOSION_DEFAULT, PRINT_MODE_DEFAULT, PRINT_SPEED } from '../model/limits';
import { DpiPassMode, readHalftone } from '../model/print-parameters';
import { readResolution, SLICE_HEIGHT, SLICES_BELOW_PLATE_STEP, sliceHeightOf } from '../model/slice-heights';
import type { UvInfo } from '../uv-info';
import type { UvElementRecord } from './element-record';
import { isFilmMode, isHighDrop, numberOr, roundMm, type UvPrintSettings } from './print-settings';

/** Where a design begins, by what it is printed on, in mm. */
export type CanvasOffsets = Readonly<Record<string, { x: number; y: number }>>;

export interface PrnRequest {
  settings: UvPrintSettings;
  /**
   * Typed as unknown because the printer reports them: rotateCenterYPos passes through numberOr,
   * so a text such as "3" counts as 0, while rotateAllowPrintDrop is handed on as it comes.
   */
  printer: UvInfo & { rotateCenterYPos?: unknown; rotateAllowPrintDrop?: unknown };
  clientId: string;
  /** Milliseconds since 1970. */
  time: number;
  taskType: string;
  /** Only the time and the size of the print are needed. */
  onlyWorkDes: boolean;
  isInkQuantity: boolean;
  profile: string;
  canvasOffset: CanvasOffsets;
  /** The height of what lies on the plate, in mm. */
  objectHeight: number;
  elements: readonly UvElementRecord[];
  /** The part for a print on film or a garment. */
  dtf?: object;
}

/**
 * Derived from the function, so a field that is added, renamed or removed there changes this type
 * for all who read the parameters.
 */
export type PrnParam = ReturnType<typeof prnParam>;

/** The parameters for the printer's raster image processor, which relies on the order of the fields. */
export function prnParam(request: PrnRequest) {
  const { settings, printer, elements, dtf, clientId, time } = request;
  const { mode = 'UV_PRINT' } = settings;
  // A single relief element changes the whole job: splitting is off even if the settings ask for
  // it, and the white ink gets an eclosion of 0.
  const hasRelief = elements.some(({ processingType }) => processingType === 'RELIEF_PRINT');
  const sliceHeight = jobSliceHeight(elements, settings);
  const look: Look = {
    isFilm: isFilmMode(mode),
    isSplit: hasRelief ? false : (settings.isSplit720dpi ?? true),
    eclosion: hasRelief ? 0 : ECLOSION_DEFAULT,
    rotateCenter: numberOr(printer.rotateCenterYPos, 0),
    sliceHeight,
  };
  // Exactly one of the keys dtf and uv is present, depending on the mode.
  return {
    version: '1.0.0',
    firmwareVersion: typeof printer.version === 'string' ? printer.version : '',
    clientId,
    time: String(time),
    processingMode: mode,
    rasterMode: false,
    public: publicPart(request, look),
    printDataPara: dataPart(request, look),
    ...(look.isFilm ? { dtf } : { uv: uvPart(elements, look) }),
  };
}

interface Look {
  isFilm: boolean;
  isSplit: boolean;
  eclosion: number;
  rotateCenter: number;
  sliceHeight: number;
}

/**
 * Slice height and precision both take the resolution from here, so the default holds for both
 * when the setting is missing.
 */
const resolutionOf = ({ dpiAndPassNum = DpiPassMode.DPI16 }: UvPrintSettings) => dpiAndPassNum;

/**
 * The thickest slice decides how far the plate goes down. All elements are printed with the job's resolution: if a coarser
 * one of their own counted here, the heads would strike what they have printed.
 */
function jobSliceHeight(elements: readonly UvElementRecord[], settings: UvPrintSettings): number {
  const heights = elements.flatMap(({ layerThicknessMm, processingType }) => [
    layerThicknessMm,
    sliceHeightOf(resolutionOf(settings), processingType),
  ]);
  // The leading 0 keeps an empty list from giving -Infinity. A result of 0 or NaN is falsy and
  // gives way to the larger of the two standard heights.
  return Math.max(0, ...heights) || Math.max(SLICE_HEIGHT.flat, SLICE_HEIGHT.raised);
}

function skuOf({ sku }: UvInfo, isFilm: boolean): number {
  const heads: number = sku ?? UvSku.SINGLE_UV;
  // Film jobs keep only 1 and DOUBLE_UV_DTG; another value is reported as DOUBLE_UV_DTG. Other
  // jobs keep what the printer says.
  return !isFilm || heads === 1 || heads === UvSku.DOUBLE_UV_DTG ? heads : UvSku.DOUBLE_UV_DTG;
}

function publicPart(request: PrnRequest, { isFilm, isSplit, rotateCenter }: Look) {
  const { settings, printer, taskType, onlyWorkDes, profile, canvasOffset, isInkQuantity } = request;
  // Lengths are rounded, so an object of 12.346 mm gives a zValue of 12.35. A meshSize that is no
  // number, such as "fine", becomes boardType 0 instead of NaN.
  return {
    printFileName: `${uvFiles.printFile}.pd`,
    baseIccFileName: uvFiles.baseProfile,
    optionalIccFileName: profile,
    renderingIntent: settings.renderingIntent ?? '',
    calibrationFilePath: uvFiles.printerCali,
    waveFilePath: uvFiles.wave,
    userConfigFilePath: uvFiles.userConfig,
    taskType,
    isPRN: false,
    onlyWorkDes,
    workDesFileName: uvFiles.workDescription,
    gcodeFileName: uvFiles.gcode,
    inkSavingMode: isHighDrop(settings) ? 'cmyk' : (settings.inkSavingMode ?? ''),
    zValue: roundMm(request.objectHeight),
    zValueOffset: numberOr(printer.zValueOffset, 0),
    yValue: rotateCenter,
    isContinuousStepping: isSplit,
    boardType: Number(settings.meshSize ?? 0) || 0,
    canvasOffset,
    contourRadiusProfile: '',
    sku: skuOf(printer, isFilm),
    kAxisOffset: 0,
    continuePassNumber: 0,
    powerDownFinishDotCurPass: 0,
    halfToningType: readHalftone(settings.halfToningType),
    isInkQuantity,
    highSpeedPrint: settings.highSpeedPrint ?? false,
  };
}

function dataPart({ settings, printer }: PrnRequest, { isFilm, isSplit, eclosion, sliceHeight }: Look) {
  const [x, y] = readResolution(resolutionOf(settings));
  const { whiteMixChannel, whiteFixSliceNum } = settings;
  // Curing power is given in tenths here: a setting of 30 becomes 300, and film gets 0. The outer
  // eclosion is the user's feathering, the one under whitePrintPara comes from the Look.
  // toFixed(3) removes the tail that multiplying fractions leaves.
  return {
    precision: { x, y },
    printMode: settings.direction ?? 0,
    eclosion: settings.feathering ?? 0,
    speed: PRINT_SPEED,
    speedReverse: PRINT_SPEED,
    movePos: [10, 550],
    isNozzleCompensate: false,
    isNozzleClosed: false,
    uvLightPower: isFilm ? 0 : (settings.curingPower ?? 0) * 10,
    isSplit720dpi: isSplit,
    uvStabilizeDirection: settings.curingDirection ?? 0,
    objRadius: 0,
    objRadiusRight: 0,
    objEffectiveHeight: settings.frameHeight ?? 0,
    printWidthScale: 1,
    uAxisStartAngle: 0,
    cylinderHandle: false,
    xAccelerationDistance: 60,
    accelerateDecelerate: 9800,
    NLayers_ReduceOneMM: isFilm ? 1000 : SLICES_BELOW_PLATE_STEP,
    NLayers_ReduceDistance: isFilm ? 0.5 : Number((SLICES_BELOW_PLATE_STEP * sliceHeight).toFixed(3)),
    allowRadiusHeight: printer.rotateAllowPrintDrop ?? false,
    whitePrintPara: {
      whiteMixChannel,
      whiteFixSliceNum,
      uvWhiteStabilizeDirection: 2,
      uvLightPower: 300,
      precision: { x: 720, y: 1440 },
      isUV2WhiteMix4Channel: false,
      printMode: PRINT_MODE_DEFAULT,
      eclosion,
    },
    varnishPrintPara: { precision: { x: 720, y: 1440 } },
  };
}

/**
 * The layer thickness must be the slice height from which dataPart works out the plate's descent;
 * otherwise the plate would go down by another amount than the print grows.
 */
function uvPart(elements: readonly UvElementRecord[], { rotateCenter, sliceHeight }: Look) {
  return {
    rotateCenterYPos: rotateCenter,
    whiteEdgeReduction: 0,
    layerThicknessMm: sliceHeight,
    varnishEdgeReduction: 0.2,
    elements,
    debug: {
      whitePrintPara: {
        precision: { x: 360, y: 180 },
        isUV2WhiteMix4Channel: false,
        printMode: PRINT_MODE_DEFAULT,
        eclosion: ECLOSION_DEFAULT,
        inkChannel: 'W',
        fixWhiteSliceNum: 1,
      },
      printElementIndex: 1,
      printLayerIndex: 1,
    },
    isDebug: false,
  };
}
