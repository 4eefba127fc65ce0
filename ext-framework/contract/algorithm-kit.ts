import type { AlgorithmName } from './algorithm';
import type { CalibrationKit } from './calibration-kit';
import type { CameraKit } from './camera-kit';
import type { BitmapMode } from './planning';

export interface GenGcodeOptions {
  /** The job folder and the program to write, relative to the app data folder. */
  inputDir: string;
  outputFile: string;
  funcName?: string;
  manifestName?: string;
  toolType?: number;
  preview_path?: string;
}

/** Paths of a `zqmHandle` call, by the name under which the kit expects them. */
export interface KitPath {
  attributeName: string;
  isAbsolutePath: boolean;
  value: string;
}

/** What the kit reads from the pictures of a print-head calibration. */
export interface CalibrationAnalysis {
  code?: number;
  message?: string;
  /** JSON text. Some hosts give it below `data`. */
  calibResultInfo?: string;
  data?: { calibResultInfo?: string };
}

/** The native algorithm kit, `zqm`. A `code` other than 0 is a failure. */
export interface AlgorithmKit extends CameraKit, CalibrationKit {
  genGCode(options: GenGcodeOptions): Promise<{ code: number; gcode?: string }>;
  /** Calls a kit function by name; functions that this host does not offer answer nothing. */
  zqmHandle(
    name: AlgorithmName,
    params: Record<string, unknown> & { paths: KitPath[] },
  ): Promise<Record<string, unknown> | undefined>;
  cropCanvasElementsWithMask(files: {
    configJsonFile: string;
    previewOutputFile: string;
    outputInfoJsonFile: string;
  }): Promise<unknown>;
  kerf(options: {
    kerfData: { id: string; kerfDistance: number }[];
    dstDir: string;
  }): Promise<{ code: number } | undefined>;

  // Bitmap steps: each answers the path of the file it wrote.
  bitmap_BytesArrayToImg(output: string, pixelFile: string, width: number, height: number): Promise<string>;
  bitmap_dataToGray(pixelFile: string, alphaFile?: string): Promise<string>;
  bitmap_resize(
    dataFile: string,
    width: number,
    height: number,
    destWidth: number,
    destHeight: number,
  ): Promise<string>;
  bitmap_calDataWithMode(
    mode: BitmapMode,
    grayFile: string,
    width: number,
    height: number,
    threshold?: number,
  ): Promise<string>;
  bitmap_grayDataToImg(grayFile: string, width: number, height: number, alphaFile?: string): Promise<string>;

  /** Undefined after a failure. */
  getDtfCameraCalibResultSync(options: {
    calibAction: string;
    imgPath: string;
    onnxPath: string;
  }): Promise<CalibrationAnalysis | undefined>;

  /** Allows new generations again after a cancel. */
  activeGcodeGenerate(): Promise<unknown>;
  /** Stops a running generation. */
  killGcodeGenerate(): Promise<unknown>;
}
