import type { Logger } from '@/common/log';

/** The phone's file service. A path that does not lie in the app data folder is taken as relative to it. */
export interface JobFileService {
  /** Writes text or bytes and creates missing folders; with mode "copy", `data` is the path to copy from. */
  writeData(path: string, data: unknown, mode?: 'copy'): Promise<unknown>;
  copy(source: string, target: string): Promise<unknown>;
  /** Deletes the file or folder. */
  emptyAppDirSync(path: string, flag: boolean): Promise<unknown>;
  read2JSON(path: string): Promise<unknown>;
  /** By a path relative to the app data folder. */
  statFile?(path: string): Promise<{ size: number } | undefined>;
}

export interface GcodeRequest {
  /** The job folder and the program to write, relative to the app data folder. */
  inputDir: string;
  outputFile: string;
  funcName?: string;
  /** "manifest.json" by default. */
  manifestName?: string;
  toolType?: number;
  /** Where a knife program that can be shown is written. */
  preview_path?: string;
}

/** The answer to a `GcodeRequest`; a `code` other than 0 is a failure. */
export interface GcodeReply {
  code: number;
  gcode?: string | string[];
  outputFile?: string;
  [field: string]: unknown;
}

/** What job preparation asks of the native algorithm kit. */
export interface JobKit {
  genGCode(request: GcodeRequest): Promise<GcodeReply>;
  /** Ends the program that is being written. */
  killGcodeGenerate(): Promise<unknown>;
  /** Calls a kit function by name; functions that the phone does not offer answer nothing. */
  zqmHandle(name: string, params: Record<string, unknown>): Promise<Record<string, unknown> | undefined>;
  cropCanvasElementsWithMask(files: {
    configJsonFile: string;
    previewOutputFile: string;
    outputInfoJsonFile: string;
  }): Promise<unknown>;
  /** `dstDir` is relative to the app data folder. */
  kerf(options: { kerfData: { id: string; kerfDistance: number }[]; dstDir: string }): Promise<unknown>;

  /** Writes the pixels as an image of their own size and answers its path. */
  bitmap_BytesArrayToImg(output: string, pixelFile: string, width: number, height: number): Promise<string>;
}

/** Everything from outside that the preparation of a job needs. */
export interface JobPlatform {
  /** Absolute, without a trailing slash. */
  readonly appDataPath: string;
  readonly fs: JobFileService;
  readonly zqm: JobKit;
  readonly logger: Pick<Logger, 'info' | 'error' | 'debug'>;
  now(): Date;
  /** A uniform number in [0, 1). */
  random(): number;
}
