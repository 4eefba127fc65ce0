/*
 * Checks whether a job can go ahead and prepares its design. `checkProcess` draws the canvas,
 * hands the result to the extension to be parsed and, except for framing, moves on to processing.
 * `checkDeviceLength` is a separate check that only looks for missing lengths. Both turn failures
 * into a result with a status and a message key, so callers read the result and need not catch.
 */
import type { Logger } from '@/common/log';
import { createImageExporter, jobExportOptions } from '../../core/base/canvas-export';
import { drawAsAsked } from './design-as-asked';
import { DeviceDistanceCheckError, type DistanceCheckFailure, type ProcessCheckKind } from './failures';
import type { ProcessingExt } from './processing-ext';
import { raceTimeout } from './race-timeout';

/** The longest time that a caller waits until a job is prepared. */
const PREPARATION_TIMEOUT_MS = 120_000;

/**
 * Typed over the whole union, so a new kind of failure doesn't compile until it has a message.
 */
const DISTANCE_MESSAGES: Readonly<Record<DistanceCheckFailure, string>> = {
  'Focal length is empty': 'device.process.focal_length_is_empty',
  'Thickness is empty': 'device.process.thickness_is_empty',
  'Catch data is empty': 'device.process.catch_data_empty',
};

export interface ProcessCheckResult {
  checkStatus: boolean;
  /** A message key, or empty. */
  msg: string;
}

/** Prepares the design for a job and tells whether that worked. */
export class CheckProcessAbility {
  /** By canvas id, the elements that the last check exported. */
  readonly canvasAvailableIdsMap = new Map<string, string[]>();
  private readonly logger: Logger;
  private checks = 0;

  constructor(private readonly ext: ProcessingExt) {
    this.logger = ext.createLogger('[checkProcess]');
  }

  /**
   * Only a missing connection gives a message. If the preparation fails or takes longer than 120
   * seconds, the reason goes to the log and `msg` stays empty.
   */
  async checkProcess(kind: ProcessCheckKind): Promise<ProcessCheckResult> {
    if (!this.ext.connected) return { checkStatus: false, msg: 'device.status.please_connect_device' };
    const waiting = new AbortController();
    try {
      await raceTimeout(this.prepare(kind === 'walkBoarder', waiting.signal), PREPARATION_TIMEOUT_MS);
      return { checkStatus: true, msg: '' };
    } catch (error) {
      // The timeout ends only the waiting, while `prepare` keeps running. The signal tells it that
      // nobody waits any more.
      waiting.abort();
      this.logger.error('checkProcess', kind, error);
      return { checkStatus: false, msg: '' };
    }
  }

  /** On a slow phone, the job is still opened after the caller has stopped waiting, but it doesn't replace a newer one. */
  private async prepare(isWalkBorder: boolean, waiting: AbortSignal): Promise<void> {
    const { ext, canvasAvailableIdsMap } = this;
    const { dataSource } = ext;
    canvasAvailableIdsMap.clear();
    if (!dataSource) return;
    dataSource.isMaterialGCodeGenerate = false;
    // Later entries win, so the settings for the current mode override the common ones.
    const options = {
      ...jobExportOptions,
      dataImageExport: this.configDataExportFunc(),
      ...ext.getCanvasDataConfig(dataSource.currentDeviceData.mode),
    };
    // Counted before `asked` is taken, so a check equals itself until another one begins. The
    // first check keeps 1 in `asked`, and `newest()` gives 2 once a second has started.
    this.checks++;
    const newest = () => [this.checks, ext.dataParser, dataSource.canvasId];
    const asked = newest();
    const draw = () => dataSource.canvasManager.canvas.getCanvasData(options);
    const { canvasData, deviceData } = await drawAsAsked(ext, draw);
    // Stops only if the caller has given up and, during the drawing, another check, parser or
    // canvas has come. Otherwise a late job still goes on.
    if (newest().some((each, at) => each !== asked[at])) waiting.throwIfAborted();
    canvasAvailableIdsMap.set(
      dataSource.canvasId,
      canvasData.map(({ id }) => String(id)),
    );
    await ext.parseData({ isWalkBorder, canvasData, deviceData });
    if (!isWalkBorder) await ext.intoProcessing();
  }

  configDataExportFunc() {
    return createImageExporter(this.ext);
  }

  async checkDeviceLength(): Promise<ProcessCheckResult> {
    try {
      this.checkDistances();
      return { checkStatus: true, msg: '' };
    } catch (error) {
      if (error instanceof DeviceDistanceCheckError) {
        return { checkStatus: false, msg: DISTANCE_MESSAGES[error.errorType] };
      }
      this.logger.error('checkDeviceLength', error);
      return { checkStatus: false, msg: '' };
    }
  }

  private checkDistances(): void {
    const { config, dataSource } = this.ext;
    const { mode } = dataSource?.currentDeviceData ?? {};
    // Without a data source `mode` is undefined and the method ends here, which is why the next
    // line can rely on `dataSource`.
    if (!config.needsFocalLength || (mode !== 'LASER_PLANE' && mode !== 'LASER_CYLINDER')) return;
    const { focalLen } = dataSource!.currentModeData;
    // Null, undefined and an empty string count as empty, but 0 is a value and passes.
    if ((focalLen ?? '') === '') {
      throw new DeviceDistanceCheckError('Focal length is empty');
    }
  }
}
