/*
 * Has the phone's kit turn an outline and a manifest into a G-code program, and keeps the promise
 * of it, so that callers of ensure share one run. A run tries the kit's frame function first and
 * falls back to its job function if that gives no program with moves. Both ways clear the old
 * output, write their inputs and read the result back from the same paths, so the whole run has to
 * be exclusive among lasers. A failure reaches the caller as one error code.
 */
import type { Logger } from '@/common/log';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { resolveFlCalibBigBlueAbsPath } from '../device/calibration-files';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { seriesErrors } from '../series/errors';
import { failAs } from './failures';
import { passThroughManifest, passThroughOutline } from './programs/pass-through';

const FOLDER = 'calibration/passThrough/';
const PROGRAM = `${FOLDER}border.gcode`;
const MANIFEST = 'borderManifestForPassThrough.json';

/**
 * Finds a line with G0, G1, G00 or G01 and a number after a later X: "G1 X1" and "G01Y2X-5" pass,
 * "G10 X1" does not.
 */
const HAS_MOVES = /^.*G0?[01](?!\d).*X-?\d/m;
const CLASS_ONE = '001';
const CLASS_ONE_POWER = 125;
const CLASS_ONE_START = 'M542 S1\n';

type ProgramExt = Pick<
  SabloMaxDevice,
  'appDataPath' | 'deviceInfo' | 'fileHelper' | 'snResourcePath' | 'subType' | 'zqm'
>;

/** The program by which the blue light traces its cross. The phone's kit writes it. */
export class PassThroughProgram {
  private made?: Promise<string>;

  constructor(
    private readonly ext: ProgramExt,
    private readonly logger: Logger,
  ) {}

  /** The program is always written to the same folder, whichever laser it is for. */
  ensure(): Promise<string> {
    const failure = {
      logger: this.logger,
      line: 'ensureWalkBorderGcode failed:',
      error: seriesErrors.CALIB_WALK_BORDER_FAIL,
    };
    this.made ??= failAs(failure, () => prepareExclusively(() => this.make()));
    // A failed attempt is dropped, so that the next call tries again. The caller still sees the
    // failure, as it gets the original promise.
    this.made.catch(() => this.forget());
    return this.made;
  }

  /**
   * The power and the correction file are read while the program is made, so a change of them
   * takes effect only after this and another ensure.
   */
  forget(): void {
    this.made = undefined;
  }

  private async make(): Promise<string> {
    const { ext } = this;
    const written = (await this.makeFrame()) ?? (await this.makeJob());
    if (!written) throw new Error('BIG_BLUE 走边框 gcode 生成失败（产物为空或无路径指令）');
    const program = this.isClassOne ? CLASS_ONE_START + written : written;
    await ext.fileHelper.writeData(PROGRAM, program);
    this.logger.info('generateWalkBorderGcode 长度:', program.length);
    return program;
  }

  private get isClassOne(): boolean {
    return this.ext.subType === CLASS_ONE;
  }

  /** Undefined if the kit can't write frames. */
  private async makeFrame(): Promise<string | undefined> {
    const { zqm } = this.ext;
    if (!zqm.genBorderGCode) return undefined;
    try {
      await this.writeInputs(resolveFlCalibBigBlueAbsPath(this.ext));
      await zqm.genBorderGCode({ inputDir: FOLDER, outputFile: PROGRAM, manifestName: MANIFEST });
      // The await keeps a failed read inside this try, so that it leads to the second way too.
      return await this.read();
    } catch (error) {
      this.logger.error('genBorderGCodeSync 调用失败:', error);
      return undefined;
    }
  }

  private async makeJob(): Promise<string | undefined> {
    const { zqm, snResourcePath } = this.ext;
    this.logger.info('genBorderGCodeSync 无有效产物，降级 genGCodeSync');
    await this.writeInputs(snResourcePath.flCalibForBigBluePath);
    await zqm.genGCode({ inputDir: FOLDER, outputFile: PROGRAM, manifestName: MANIFEST });
    return this.read();
  }

  /** Removes the old program first, as it would pass for the new one. */
  private async writeInputs(correctionFile: string): Promise<void> {
    const { appDataPath, fileHelper, deviceInfo } = this.ext;
    // Only a missing value becomes 125; a power of 0 stays 0.
    const power = this.isClassOne ? (deviceInfo.largeWalkBorderPower ?? CLASS_ONE_POWER) : undefined;
    await fileHelper.removeSync(`${appDataPath}/${PROGRAM}`);
    await Promise.all([
      fileHelper.writeData(`${FOLDER}border.svg`, passThroughOutline),
      fileHelper.writeData(FOLDER + MANIFEST, JSON.stringify(passThroughManifest({ correctionFile, power }))),
    ]);
  }

  private async read(): Promise<string | undefined> {
    const { fileHelper } = this.ext;
    const program = (await fileHelper.exists(PROGRAM)) ? await fileHelper.readGcode(PROGRAM) : '';
    if (HAS_MOVES.test(program)) return program;
    this.logger.info(`readGeneratedGcode 产物无路径指令（长度 ${program.length}），视为生成失败`);
    return undefined;
  }
}
