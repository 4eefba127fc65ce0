import type { AlgorithmKit } from '@/ext-framework/contract/algorithm-kit';
import type { FileHelper } from '@/ext-framework/contract/file-service';
import { hostPage } from '@/ext-framework/contract/host-page';

/** All paths are full ones. */
export interface PrinterFiles extends FileHelper {
  readdirSync(folder: string): Promise<string[]>;
  emptyDirSync(folder: string): Promise<unknown>;
  read2Blob(path: string): Promise<Blob>;
  writeJSON(path: string, data: unknown): Promise<unknown>;
  /** With `isAbsolute`, `paths` and `archive` are full paths. */
  zipFiles(paths: string[], archive: string, isAbsolute: boolean): Promise<unknown>;
  /** Answers the path of a file that comes with the app. */
  buildResources(name: string): Promise<string>;
}

interface PrintWork {
  inputPath: string;
  outputPath: string;
  prnConfigName: string;
}

/** The kit's calls for print files; a phone may lack one. */
export interface PrintKit extends AlgorithmKit {
  exportPrintImg?(files: { vyxFile: string; outputDir: string; optConfig: string }): Promise<unknown>;
  generatePrnSync?(work: PrintWork & { inProcess?: boolean }): Promise<unknown>;
  generatePrnSyncPV230?(work: PrintWork): Promise<unknown>;
  terminatePVFileProcess?(): Promise<unknown>;

  // For the UV printer.
  parseVyx2CanvasData?(files: {
    vyxPath: string;
    canvasDataPath: string;
    activeCanvasId: string;
  }): Promise<unknown>;
  /** Answers false after a failure. */
  renderVyxCanvases?(design: {
    vyxUrl: string;
    outputDir: string;
    scale: number;
    /** Without it, the project's active canvas is drawn. */
    canvasId?: string;
    /** Empty for all elements. */
    elementIds: string[];
    maskContent?: string;
  }): Promise<unknown>;
  pv220ExportPreviewImgsSync?(design: {
    vyxFilePath: string;
    outputDir: string;
    optionsJson: string;
  }): Promise<unknown>;
  pv220WarpDepthPngSync?(files: {
    inputRoot: string;
    jsonPath: string;
    outputRoot: string;
  }): Promise<unknown>;
  slicePV220ProSync?(files: { dir: string; json: string; dst: string }): Promise<unknown>;
  /** Evaluates what the sensor has scanned, as the parameter file in `dir` says. */
  dtfCisGetResultSync?(work: { dir: string; cisParaConfig: string }): Promise<unknown>;
  /** Uses the user's readings of the printed charts. A file that already lies at the output path is taken as the base. */
  genCalibrationFileSync?(files: { inputPath: string; outputPath: string }): Promise<unknown>;
  generateUVPrnSync?(work: { input: string; config: string; output: string }): Promise<unknown>;
}

/** The native screens' part in a print; a phone may lack a call. */
export interface NativeProcessing {
  exportAllDeviceJson?(): Promise<unknown>;
  /** Which parts of the design are covered, as a text for the kit. */
  getSmartMaskPath?(): Promise<unknown>;
  prepareRipSourceZip?(request: {
    taskId: string;
    workDir: string;
    sourceDir: string;
    /** The colour profiles that the phone adds. */
    manifest: { iccBase: string; iccOptional: string };
  }): Promise<unknown>;
  packageRipInputZip?(request: { sourceDir: string }): Promise<unknown>;
  migrateRipTaskFiles?(request: { taskId: string; sourceDir: string }): Promise<unknown>;
  updateUploadGcodeStatus?(status: string, percent: number): Promise<unknown>;
}

// The phone's services can do more than the extensions' contract names.

export const filesOf = (ext: { readonly fileHelper: FileHelper }) => ext.fileHelper as PrinterFiles;

export const printKitOf = (ext: { readonly zqm: AlgorithmKit }) => ext.zqm as PrintKit;

export function nativeProcessing(): NativeProcessing {
  const { QoApi } = hostPage as { QoApi?: { kwsProcessingService?: NativeProcessing } };
  return QoApi?.kwsProcessingService ?? {};
}
