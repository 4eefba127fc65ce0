import { failureText } from '@/common/failure-text';
import { askPatiently, singleFlight, withTimeout } from '@/common/timing';
import type { DeviceInfo } from '../../contract/device-info';
import type { DeviceExtBase } from '../base/device-ext-base';
import { CommonError, failureOf } from '../checks/common-error';
import { updateMeanwhile } from './ask-together';

/** How long a connection waits for them. */
const ANSWERS_MS = 5000;

type AskingExt = Pick<
  DeviceExtBase,
  'connector' | 'device' | 'deviceInfo' | 'formatMsg' | 'initDeviceInfo' | 'logError' | 'updateDeviceInfo'
>;

/**
 * What a machine is asked when it is connected. A connection doesn't fail with a lost or refused answer, as somebody may have
 * to stop the machine. But programs and checks depend on the answers, so nothing begins until the machine has given them all.
 */
export class FirstAnswers {
  /** For each question of this connection, whether the machine has ever answered it. */
  private readonly told = new Map<string, boolean>();

  constructor(private readonly ext: AskingExt) {}

  /** Reads everything. Only fails if the connection is lost. */
  async read(): Promise<DeviceInfo> {
    const { ext } = this;
    this.told.clear();
    const info = await this.ask('info', () => ext.initDeviceInfo(), ANSWERS_MS);
    if (info) return info;
    // Without a state, a machine at work would be shown as idle.
    const { currentStatus = 'IDLE' } = ext.deviceInfo;
    if (currentStatus === 'IDLE') updateMeanwhile(ext, { currentStatus: 'DISCONNECT' });
    return ext.deviceInfo;
  }

  /** Asks for a part of it. Without an answer the result is undefined, and the machine is asked again later. */
  async ask<T>(name: string, question: () => Promise<T>, limit?: number): Promise<T | undefined> {
    const { ext, told } = this;
    const { device } = ext;
    const answer = question().then((value) => {
      if (ext.device === device) told.set(name, true);
      return value;
    });
    try {
      return await (limit ? withTimeout(answer, limit) : answer);
    } catch (error) {
      const { isLocalConnected, isCloudConnected } = ext.connector ?? {};
      if (ext.device !== device || !(isLocalConnected || isCloudConnected)) throw error;
      ext.logError('not told', name, failureText(error));
      if (!told.get(name)) {
        told.set(name, false);
        void this.askAgain();
      }
      return undefined;
    }
  }

  private get isComplete(): boolean {
    return ![...this.told.values()].includes(false);
  }

  private readonly askAgain = singleFlight(async () => {
    const { ext } = this;
    const askAll = async () => {
      await this.ask('info', () => ext.initDeviceInfo());
      if (!this.isComplete) throw new Error('the device does not answer all questions');
    };
    await askPatiently(askAll, () => ext.device !== undefined).catch((error) =>
      ext.logError('askAgain', failureText(error)),
    );
  });

  /**
   * To be called before the machine begins something. Asks again, but doesn't wait for the answers: a stop may come
   * meanwhile, and the order must not follow it.
   */
  assertComplete(): void {
    const { ext } = this;
    if (this.isComplete || !ext.device) return;
    void this.askAgain();
    throw { ...failureOf(CommonError.OPERATION_FAIL), message: ext.formatMsg('device.setting.req_timeout') };
  }
}
