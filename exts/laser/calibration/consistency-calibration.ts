import { failureText } from '@/common/failure-text';
import { isPage } from '@/common/http-client';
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

/** The camera hangs in the lid, so with an open lid the correction would be wrong. */
const photoChecks = withCheckKeys('connect', 'gapClose');

/** All machines use the same file. */
const HOLE_MODEL = 'lr390_hole_unet.onnx';

interface ConsistencyResult {
  success: true;
  code: 0;
  /** A picture in which the found holes are marked. */
  previewPath: string;
}

/**
 * Corrects the photos of a machine's bed, so that its holes lie where they really are. The phone finds the holes on a photo,
 * and the user judges the result before it is used. The methods are in the order of a calibration.
 */
export class ConsistencyCalibration {
  private readonly logger: Logger;
  /** Neither of them can be interrupted, so the next one waits for its end. */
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

  /** Answers the full path of the photo, which is taken without the older correction. */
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
        // The calibration itself shows how the photo went.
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

  /** Answers the full path of the model by which the holes are found. */
  async ensureModel(): Promise<string> {
    const { fileHelper, config, appDataPath } = this.ext;
    const path = `${appDataPath}/${HOLE_MODEL}`;
    // A full phone, or one that has lost its power, may have kept an empty file.
    const isEmpty = async () => (await fileHelper.statFile(HOLE_MODEL))?.size === 0;
    if ((await fileHelper.exists(path)) && !(await isEmpty())) return path;
    const address = config.consistencyModelAssetUrl;
    if (!address) throw new Error('consistencyModelAssetUrl 未注入，当前设备包未内置一致性校准模型');
    const response = await fetch(address);
    if (!response.ok) throw new Error(`fetch model failed: ${response.status}`);
    const content = new Uint8Array(await response.arrayBuffer());
    const start = new TextDecoder().decode(content.subarray(0, 100));
    if (isPage(start)) throw new Error('fetch model failed: a page came in its place');
    await replaceWhole(fileHelper, path, (part) => fileHelper.writeData(part, content));
    this.logger.info(`ensureModel: 模型下发完成 size=${content.length}B`);
    return path;
  }

  /** The result is temporary until the user accepts it. */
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
    // Meanwhile a photo for a design was taken. That is already corrected, so the result would undo the correction in use.
    if (!camera.isUnbent) throw new Error('the photo of the holes is gone');
    const answer = await zqm.smartCardConsistencyGenerateConsistencyJsonSync({
      correctedImageUrl: this.pathOf('calibImgPath'),
      ...{ modelUrl, consistencyUrl, previewUrl },
    });
    if (answer?.code !== 0) throw new Error(`算法失败: code=${answer?.code} msg=${answer?.message}`);
    return { success: true, code: 0, previewPath: previewUrl };
  }

  /** For when the user has accepted the result. */
  async syncToCloud(): Promise<void> {
    try {
      await syncConsistencyToCloud(this.ext);
    } catch (error) {
      this.logger.error('syncToCloud error:', error);
      const { code, msg } = CommonError.OPERATION_FAIL;
      raiseCommonError({ code, msg: `${msg}: syncToCloud ${failureText(error)}` });
    }
  }

  /** Only removes the new result: the correction in use stays. */
  async discardTmp(): Promise<void> {
    try {
      await this.ext.fileHelper.removeSync(this.pathOf('consistencyTmpJsonPath'));
    } catch (error) {
      this.logger.error('discardTmp: 删除临时版失败', error);
    }
  }

  /** Takes over another phone's correction. Never fails. */
  async takeFromCloud(): Promise<void> {
    if (this.ext.config.supportConsistencyCalibration) await downloadConsistencyFromCloud(this.ext);
  }

  /** Ends the photo. A running computation goes on, but its result is deleted. */
  cancel(): void {
    this.steps.cancel();
    void this.computing.then(() => this.discardTmp());
  }
}
