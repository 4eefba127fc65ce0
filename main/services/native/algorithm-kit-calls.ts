import type { GenGcodeOptions } from '@/ext-framework/contract/algorithm-kit';
import { toAppPath } from '../../bridge/app-home';
import { createLogger } from '../../bridge/logger';
import { placeInAppFolder } from '../file/file-paths';
import { call, type NativeCall } from '../native-client';

const ONE_DAY = 86_400_000;

const logger = createLogger('[AlgorithmKit]');

type Values = (...values: unknown[]) => unknown;

/** Everything but a `code` of 0 is a failure. */
export type KitAnswer = { code: number; [field: string]: unknown };

type FieldName<F extends string> = F extends `~${infer Name}` ? Name : F;
type Options<F extends string, D extends string> = { [K in Exclude<FieldName<F>, D>]: unknown } & {
  [K in D]?: unknown;
};

/** Sends the given fields of a record, in this order. "~" marks a path that callers give relative to the app data folder. */
function fields<F extends string, D extends string = never>(
  timeout: number,
  names: F[],
  { method, defaults }: { method?: string; defaults?: Record<D, unknown> } = {},
): NativeCall<(options: Options<F, D>) => KitAnswer> {
  const sent = (options: Record<string, unknown>, name: string): unknown =>
    name.startsWith('~')
      ? toAppPath(String(options[name.slice(1)]))
      : (options[name] ?? defaults?.[name as D]);
  return { method, timeout, params: (options) => names.map((name) => sent(options, name)) };
}

/** For callers that expect no error: it is logged, and the result is undefined. */
function quiet<A extends unknown[], R>(
  text: string,
  row: NativeCall<(...args: A) => R>,
): NativeCall<(...args: A) => R | undefined> {
  return {
    ...row,
    onFailure(error) {
      logger.error(text, error);
      return undefined;
    },
  };
}

const MARK_FIELDS = ['filename', 'mark_w', 'mark_h', 'roi_mn_x', 'roi_mx_x', 'roi_mn_y', 'roi_mx_y'] as const;

const cameraCalls = {
  correct_Fennow: call<(a: unknown, b: unknown, c: unknown) => KitAnswer>(15_000),
  correct_Marrel: call<Values>(15_000),
  correct_halvik: call<(a: unknown, b: unknown, c: unknown, d: unknown, e: unknown) => KitAnswer>(15_000, {
    params: (a, b, c, d, e) => [a, b, c || 0, d, e],
  }),
  measurement: call<(a: unknown, b: unknown, c: unknown, d: unknown) => KitAnswer>(15_000),
  apply_second_calib: call<(a: unknown, b: unknown) => KitAnswer>(30_000),
  correctImage: fields(60_000, ['~imagePath', '~calibPath', '~jsonPath'], { method: 'correct_lr320' }),
  lr320CoincideMeasure: fields(300_000, ['urlIp']),
  lr320Measure: fields(300_000, ['~measurePath', '~irJsonPata', 'floatGX', 'floatGY'], {
    method: 'measurement_lr320',
  }),
  LR340CorrectImageSync: fields(60_000, ['~imagePath', '~calibPath', '~jsonPath', 'QUALITY']),
  lr340MeasureLOCALSync: fields(30_000, ['~measurePath', '~localIrTxtPath']),
  lr360MeasureLOCALSync: fields(30_000, ['~measurePath', '~localIrTxtPath']),
  lr340AutoFocusSync: fields(300_000, ['urlIp']),
  lr360AutoFocusSync: fields(300_000, ['urlIp']),
  LR340DetectMarkSync: fields(30_000, [...MARK_FIELDS]),
  LR390DetectMarkSync: fields(30_000, [...MARK_FIELDS]),
  LR360CorrectImageSync: fields(60_000, [
    '~srcImagePath',
    '~calibJsonPath',
    'thick',
    'subX',
    'subY',
    'subWidth',
    'subHeight',
    '~dstImagePath',
  ]),
  stitchImageCM420Sync: fields(60_000, ['srcInsidePng', 'srcOutsidePng', 'dstPng']),
  correctImageGVCameraSync: fields(60_000, ['path', 'funtion', 'thick']),
  nearCamStitchSync: fields(60_000, ['jsonData']),
};

const imageCalls = {
  bitmap_dataToGray: call<(path: string, alphaPath?: string) => string>(30_000, {
    params: (path, alphaPath = '') => [path, alphaPath],
  }),
  bitmap_calDataWithMode: call<
    (mode: unknown, path: string, width: number, height: number, threshold?: number) => string
  >(30_000, {
    params: (mode, path, width, height, threshold = 250) => [mode, path, width, height, threshold],
  }),
  bitmap_resize:
    call<(path: string, width: number, height: number, destWidth: number, destHeight: number) => string>(
      30_000,
    ),
  bitmap_grayDataToImg: call<(path: string, width: number, height: number, alphaPath?: string) => string>(
    30_000,
    { params: (path, width, height, alphaPath = '') => [path, width, height, alphaPath] },
  ),
  bitmap_BytesArrayToImg:
    call<(bytes: string, path: string, width: number, height: number) => string>(30_000),
  bitmap_processGray:
    call<
      (
        path: string,
        width: number,
        height: number,
        destWidth: number,
        destHeight: number,
        mode: string,
        threshold: number,
      ) => string
    >(30_000),
  svgJsonToPng: call<(options: { svgJsonPath: string; pngDir: string }) => KitAnswer>(30_000, {
    params: ({ svgJsonPath, pngDir }) => [placeInAppFolder(svgJsonPath), placeInAppFolder(pngDir)],
  }),
  svgToImage: fields(60_000, ['svgFilename', 'imgW', 'imgH', 'pngFilename'], { method: 'svgToPngSync' }),
  RotateImageSync: fields(60_000, ['srcImagePath', 'dstImagePath', 'angel']),
  ResizeRoteImgSync: fields(60_000, ['imgPath', 'dstW', 'dstH', 'dstChannel', 'angle', 'dstPath'], {
    defaults: { dstChannel: 0 },
  }),
  laserImgOptSync: fields(60_000, ['imaUrl', 'resultImgUrl', 'materialType', 'materialColor', 'laserType']),
  cropCanvasElementsWithMask: fields(60_000, ['configJsonFile', 'previewOutputFile', 'outputInfoJsonFile']),
  cropBitmapWithMaskFromJson: fields(60_000, ['configJsonFile', 'outputInfoJsonFile']),
};

const gcodeCalls = {
  process_path: call<(a: unknown, b: unknown) => KitAnswer>(30_000),
  calcuProcTime_file: call<(path: string) => KitAnswer>(300_000, { params: (path) => [toAppPath(path)] }),
  calcProcessTimeCM420Sync: call<(value: unknown) => KitAnswer>(300_000),
  genGCode: call<(options: GenGcodeOptions) => KitAnswer>(600_000, {
    params: ({
      inputDir,
      outputFile,
      funcName = 'genGCodeSync',
      manifestName = 'manifest.json',
      toolType = 1,
      preview_path,
    }) => [
      toAppPath(inputDir),
      toAppPath(outputFile),
      funcName,
      manifestName,
      toolType,
      preview_path ? toAppPath(preview_path) : '',
    ],
  }),
  genBorderGCode: fields(600_000, ['~inputDir', '~outputFile', 'manifestName'], {
    method: 'genBorderGCodeSync',
  }),
  killGcodeGenerate: call<() => KitAnswer>(15_000, { method: 'genGCodeCancel' }),
  estimatedTime: fields(300_000, ['inputDir', 'type', 'workingType', 'Dir', 'motionVersion'], {
    defaults: { workingType: 0, Dir: '', motionVersion: 0 },
  }),
  cancelEstimateSync: call<() => KitAnswer>(15_000),
  genGcodeToPoints: call<(value: unknown) => KitAnswer>(300_000),
  genGcodeToImage: call<(path: string, b: unknown, c: unknown) => KitAnswer>(300_000, {
    params: (path, b, c) => [toAppPath(path), b, c],
  }),
  cancelGcodeToImage: call<() => KitAnswer>(10_000),
  dilatePathSync: call<(source: string, distance: number, target: string) => KitAnswer>(10_000, {
    method: 'DilatePathSync',
  }),
  sliceImage: quiet(
    'sliceImage error',
    call<(a: unknown, b: string, c: string, d: unknown) => KitAnswer>(60_000, {
      params: (a, b, c, d) => [a, toAppPath(b), toAppPath(c), d],
    }),
  ),
  checkBreakPointCreate: quiet(
    'checkBreakPointCreate error',
    call<(options: { inputDir: string; jsonName: string }) => KitAnswer>(60_000, {
      params: ({ inputDir, jsonName }) => [placeInAppFolder(inputDir), jsonName],
    }),
  ),
  inkJetMdb: call<(options: { inputDir: string; outputDir: string; manifestName: string }) => KitAnswer>(
    60_000,
    {
      params: ({ inputDir, outputDir, manifestName }) => [
        toAppPath(inputDir),
        toAppPath(outputDir),
        manifestName,
      ],
    },
  ),
};

const cardCalls = {
  smartCardRecognitionQrCodeSync: quiet(
    'smartCardRecognitionQrCodeSync error',
    fields(60_000, ['src_png', 'calibration_data', 'correctedImageUrl']),
  ),
  smartCardRecognitionGenGCodeSync: quiet(
    'smartCardRecognitionGenGCodeSync error',
    fields(60_000, ['process_params_data']),
  ),
  smartCardRecognitionCorrectImageSync: fields(60_000, ['imageUrl', 'calibUrl', 'correctedImageUrl']),
  smartCardConsistencyGenerateConsistencyJsonSync: fields(
    60_000,
    ['correctedImageUrl', 'modelUrl', 'consistencyUrl', 'previewUrl'],
    { method: 'SmartCardConsistencyGenerateConsistencyJsonSync', defaults: { previewUrl: '' } },
  ),
  smartCardConsistencyGenerateCorrectConsistentImageSync: fields(
    60_000,
    ['imageUrl', 'calibUrl', 'correctedImageUrl', 'consistencyUrl', 'paramsJson'],
    {
      method: 'SmartCardConsistencyGenerateCorrectConsistentImageSync',
      defaults: { consistencyUrl: '', paramsJson: '' },
    },
  ),
  smartCardConsistencyGenerateConsistentVyxSync: fields(60_000, ['vyxUrl', 'consistencyUrl', 'outputUrl'], {
    method: 'SmartCardConsistencyGenerateConsistentVyxSync',
    defaults: { consistencyUrl: '', outputUrl: '' },
  }),
};

interface PrnOptions {
  inputPath: string;
  prnConfigName: string;
  outputPath: string;
  inProcess?: boolean;
}

const printCalls = {
  /** A long film is printed while this is still running. If the call was given up, the film would be wasted. */
  generatePrnSync: call<(options: PrnOptions) => KitAnswer>(ONE_DAY, {
    params: ({ inputPath, prnConfigName, outputPath, inProcess }) => [
      inputPath,
      prnConfigName,
      outputPath,
      ...(inProcess ? [true] : []),
    ],
  }),
  generatePrnSyncPV230: fields(120_000, ['inputPath', 'outputPath', 'prnConfigName']),
  generateUVPrnSync: fields(ONE_DAY, ['input', 'output', 'config']),
  exportPrintImg: fields(60_000, ['vyxFile', 'outputDir', 'optConfig'], { defaults: { optConfig: '' } }),
  getDtfCameraCalibResultSync: quiet(
    'getDtfCameraCalibResultSync error',
    fields(60_000, ['calibAction', 'imgPath', 'onnxPath']),
  ),
  terminatePVFileProcess: call<() => KitAnswer>(60_000),
  parseVyx2CanvasData: fields(600_000, ['vyxPath', 'canvasDataPath', 'activeCanvasId']),
  renderVyxCanvases: fields(
    600_000,
    [
      'vyxUrl',
      'outputDir',
      'scale',
      'texturePath',
      'textureColor',
      'textureMode',
      'canvasId',
      'elementIds',
      'maskContent',
    ],
    {
      defaults: {
        texturePath: '',
        textureColor: '',
        textureMode: 0,
        canvasId: '',
        elementIds: [],
        maskContent: '',
      },
    },
  ),
  genCalibrationFileSync: fields(300_000, ['inputPath', 'outputPath'], { method: 'GenCalibrationFileSync' }),
  dtfCisGetResultSync: fields(ONE_DAY, ['dir', 'cisParaConfig'], { method: 'DTFCISGetResultSync' }),
  pv220WarpDepthPngSync: fields(300_000, ['inputRoot', 'jsonPath', 'outputRoot'], {
    method: 'PV220warpDepthPngSync',
  }),
  slicePV220ProSync: fields(ONE_DAY, ['dir', 'json', 'dst'], { method: 'SlicePV220ProSync' }),
  pv220ExportPreviewImgsSync: fields(300_000, ['vyxFilePath', 'outputDir', 'optionsJson'], {
    method: 'PV220ExportPreviewImgsSync',
  }),
};

export const kitCalls = { ...cameraCalls, ...imageCalls, ...gcodeCalls, ...cardCalls, ...printCalls };
