/*
 * Keeps the algorithm's parameters in memory and saves them as a JSON document in the folder for
 * scans. Reading takes values from memory, while each change replaces the data object and then
 * saves through the base class. The delete methods take their paths from the same data, so they
 * act on the paths that were set last.
 */
import { DebouncedJsonDocument } from './debounced-json-document';
import { type FileStorage, isSafeRelativePath } from './file-storage';
import { CisProcessMode, CisScanMode } from './scan-modes';

/** What the phone's kit is to do with the pictures of a scan. Each mode has further parameters. */
export interface CisParameters {
  processMode: CisProcessMode;
  scanMode: CisScanMode;
  // Relative to the folder for scans.
  inputPath: string;
  outputPath: string;
  cisCalibDataPath: string;
  /** How much is shown beyond the plate, in mm. */
  cropExpandMm: number;
  exposure: number;
  [parameter: string]: unknown;
}

export const CIS_PARAMETER_FILE = 'cisParaConfig.json';
export const DEFAULT_INPUT_PATH = 'input';
export const DEFAULT_OUTPUT_PATH = 'output/result.jpeg';
const OUTPUT_FOLDER = 'output';
const TAG = '[pv220][cis-scan][ConfigManager]';

/**
 * A function, so that a new manager and each reset start from an object of their own.
 */
const defaults = (): CisParameters => ({
  processMode: CisProcessMode.IMG_STITCHING,
  scanMode: CisScanMode.LARGE_BOARD,
  inputPath: DEFAULT_INPUT_PATH,
  outputPath: DEFAULT_OUTPUT_PATH,
  cropExpandMm: 0,
  exposure: 1.1,
  cisCalibDataPath: '',
});

/** The parameter file of the scans' algorithm. */
export class ConfigManager extends DebouncedJsonDocument<CisParameters> {
  readonly relativePath = CIS_PARAMETER_FILE;

  constructor(
    fileStorage: FileStorage,
    /** The folder for scans. */
    readonly basePath: string,
  ) {
    super(fileStorage, `${basePath}/${CIS_PARAMETER_FILE}`, defaults());
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    await this.ensureOutputDir();
  }

  get<K extends keyof CisParameters>(key: K): CisParameters[K] {
    return this.data[key];
  }
  /**
   * The copy is shallow: replacing a field in it leaves the stored data alone, but objects inside
   * are shared.
   */
  getAll(): CisParameters {
    return { ...this.data };
  }
  getRelativePath(): string {
    return this.relativePath;
  }

  set<K extends keyof CisParameters>(key: K, value: CisParameters[K]): Promise<void> {
    return this.update({ [key]: value } as Partial<CisParameters>);
  }
  /**
   * Names that aren't given keep their values, even those that belong to an earlier mode. To get
   * rid of one, pass it as undefined.
   */
  update(parameters: Partial<CisParameters>): Promise<void> {
    this.data = { ...this.data, ...parameters } as CisParameters;
    return this.save();
  }
  setCalibDataPath(path: string): Promise<void> {
    return this.set('cisCalibDataPath', path);
  }
  /**
   * The path of the calibration data survives, while the further parameters of the modes are
   * dropped.
   */
  reset(): Promise<void> {
    const { cisCalibDataPath } = this.data;
    this.data = { ...defaults(), cisCalibDataPath };
    return this.save();
  }

  /**
   * Tells only whether the four values are filled. The form of the paths isn't checked, and
   * cisCalibDataPath may be empty.
   */
  validate(): boolean {
    const { processMode, scanMode, inputPath, outputPath } = this.data;
    return Boolean(processMode && scanMode && inputPath && outputPath);
  }

  ensureOutputDir(): Promise<void> {
    return this.fileStorage.ensureDir(`${this.basePath}/${OUTPUT_FOLDER}`);
  }

  /**
   * The path comes from changeable parameters and ends in a deletion, so one that fails the check
   * is never joined to the base folder. False tells deleteOutputPath that nothing was deleted, and
   * it then creates nothing either.
   */
  private async deletePath(name: 'deleteInputPath' | 'deleteOutputPath', path: string): Promise<boolean> {
    if (!isSafeRelativePath(path)) {
      console.error(`${TAG} ${name} skipped: unsafe`, path);
      return false;
    }
    await this.fileStorage.deleteDir(`${this.basePath}/${path}`);
    return true;
  }

  async deleteInputPath(): Promise<void> {
    await this.deletePath('deleteInputPath', this.data.inputPath);
  }
  async deleteOutputPath(recreate = false): Promise<void> {
    const { outputPath } = this.data;
    const isDeleted = await this.deletePath('deleteOutputPath', outputPath);
    if (isDeleted && recreate) await this.fileStorage.ensureDir(`${this.basePath}/${outputPath}`);
  }
}
