import { failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { replaceWhole } from '@/common/whole-file';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { withCheckKeys } from '../checks/guard';
import type { ResourceFile } from '../definition/resource-path';
import type { LaserWith } from '../device/laser-with';
import { seriesErrors } from '../series/errors';
import type { CalibrationSteps } from './calibration-steps';
import { downloadConsistencyFromCloud, syncConsistencyToCloud } from './camera-correction-cloud';
import { failAs } from './failures';

/** The camera hangs in the lid: through an open one it would be corrected by how far that is open. */
const photoChecks = withCheckKeys('connect', 'gapClose');

/** One file for all machines. */
const HOLE_MODEL = 'lr390_hole_unet.onnx';

interface ConsistencyResult {
  success: true;
  code: 0;
  /** A picture in which the found holes are marked. */
  previewPath: string;
}

/**
 * Bends the photos of a machine's bed until its holes lie where they are: the phone finds them on a photo, and the user
 * judges the result before it is used. The calls are in the order of a calibration.
 */
export class ConsistencyCalibration {
  private readonly logger: Logger;
  /** Neither can be stopped in the middle, so the next one waits for its end. */
  private photographing: Promise<unknown> = Promise.resolve();
  private computing: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly ext: LaserWith<'camera' | 'snResourcePath'>,
    private readonly steps: CalibrationSteps,
  ) {
    this.logger = ext.createLogger('[一致性校准]');
  }

  private pathOf(file: ResourceFile): string {
    const { appDataPath, snResourcePath } = this.ext;
    return `${appDataPath}/${snResourcePath[file]}`;
  }

  /** Answers whether the head has found its zero. */
  zReset(): Promise<boolean> {
    const failure = { logger: this.logger, line: 'zReset error:', error: CommonError.OPERATION_FAIL };
    return failAs(failure, () => this.steps.home());
  }

  /** Answers the photo's full path. An older correction must not have touched it. */
  capture(): Promise<string> {
    const { ext, logger, steps } = this;
    const failure = {
      logger,
      line: 'capture: setBackGroundImg 执行失败',
      error: seriesErrors.TAKE_PHOTO_FAIL,
      keepsCodes: true,
    };
    const photograph = async () => {
      await this.photographing;
      const take = () => {
        // The calibration itself tells how the photo went.
        const photo = ext.camera.photographBackdrop({ forceOldAlgo: true, tellsSuccess: false });
        this.photographing = photo.catch(() => undefined);
        return photo;
      };
      const path = await steps.run(take);
      const isThere = path && (await ext.fileHelper.exists(this.pathOf('calibImgPath')));
      if (!isThere) throw new Error(`setBackGroundImg 未生成 ${ext.snResourcePath.calibImgPath}`);
      return this.pathOf('calibImgPath');
    };
    return photoChecks.run(ext, () => failAs(failure, photograph));
  }

  /** Answers the full path of the model that knows the holes. */
  async ensureModel(): Promise<string> {
    const { fileHelper, config, appDataPath } = this.ext;
    const path = `${appDataPath}/${HOLE_MODEL}`;
    if (await fileHelper.exists(path)) return path;
    const address = config.consistencyModelAssetUrl;
    if (!address) throw new Error('consistencyModelAssetUrl 未注入，当前设备包未内置一致性校准模型');
    const response = await fetch(address);
    if (!response.ok) throw new Error(`fetch model failed: ${response.status}`);
    const content = new Uint8Array(await response.arrayBuffer());
    // Some networks answer with a page of their own, which would pass for the model from then on.
    const start = new TextDecoder().decode(content.subarray(0, 100));
    if (/^\s*</.test(start)) throw new Error('fetch model failed: a page came in its place');
    await replaceWhole(fileHelper, path, (part) => fileHelper.writeData(part, content));
    this.logger.info(`ensureModel: 模型下发完成 size=${content.length}B`);
    return path;
  }

  /** The result is a temporary one until it is accepted. */
  runAlgo(): Promise<ConsistencyResult> {
    const failure = { logger: this.logger, line: 'runAlgo: 算法执行异常', error: CommonError.OPERATION_FAIL };
    return failAs(failure, async () => {
      await this.computing;
      const modelUrl = await this.ensureModel();
      const run = this.compute(modelUrl);
      this.computing = run.catch(() => undefined);
      return run;
    });
  }

  private async compute(modelUrl: string): Promise<ConsistencyResult> {
    const { camera, fileHelper, zqm } = this.ext;
    const consistencyUrl = this.pathOf('consistencyTmpJsonPath');
    const previewUrl = this.pathOf('consistencyPreviewPath');
    await fileHelper.removeSync(consistencyUrl).catch(() => undefined);
    // On a photo for a design, taken since, all holes are in their place: the result would undo the correction in use.
    if (!camera.isUnbent) throw new Error('the photo of the holes is gone');
    const answer = await zqm.smartCardConsistencyGenerateConsistencyJsonSync({
      correctedImageUrl: this.pathOf('calibImgPath'),
      ...{ modelUrl, consistencyUrl, previewUrl },
    });
    if (answer?.code !== 0) throw new Error(`算法失败: code=${answer?.code} msg=${answer?.message}`);
    return { success: true, code: 0, previewPath: previewUrl };
  }

  /** The user has found the holes where they are marked. */
  async syncToCloud(): Promise<void> {
    try {
      await syncConsistencyToCloud(this.ext);
    } catch (error) {
      this.logger.error('syncToCloud error:', error);
      const { code, msg } = CommonError.OPERATION_FAIL;
      raiseCommonError({ code, msg: `${msg}: syncToCloud ${failureText(error)}` });
    }
  }

  /** The one in use stays. */
  async discardTmp(): Promise<void> {
    try {
      await this.ext.fileHelper.removeSync(this.pathOf('consistencyTmpJsonPath'));
    } catch (error) {
      this.logger.error('discardTmp: 删除临时版失败', error);
    }
  }

  /** What another phone has found out. Never fails. */
  async takeFromCloud(): Promise<void> {
    if (this.ext.config.supportConsistencyCalibration) await downloadConsistencyFromCloud(this.ext);
  }

  /** Ends the photo. What the phone computes goes on; its result is thrown away. */
  cancel(): void {
    this.steps.cancel();
    void this.computing.then(() => this.discardTmp());
  }
}
