import { failureText } from '@/common/failure-text';
import { askTwice, sleep } from '@/common/timing';
import { askTogether, updateMeanwhile } from '@/ext-framework/core/reports/ask-together';
import { ProgramHead } from '@/ext-framework/processing/job/program-head';
import { textOf } from '../api/answers';
import {
  type HeadInfo,
  isBeingRecognised,
  isHeadTypeTransient,
  isLaserHead,
  isProcessHeadMissing,
} from '../heads';
import type { PartExt } from './cm420-ext';

const READS = 30;
const PAUSE_MS = 1000;

/** Finds out which head sits in the machine. */
export class MountedHead {
  /** Counts the attempts of `settle`, as another head may be put in during one. */
  private probes = 0;
  readonly program: ProgramHead<string>;

  constructor(
    private readonly ext: PartExt<'appContext' | 'device' | 'fileHelper' | 'id' | 'off' | 'on' | 'storage'>,
  ) {
    this.program = new ProgramHead(ext);
  }

  async getLaserHeadInfo(): Promise<HeadInfo> {
    // Meanwhile another head may be put in, whose answer comes first.
    const { laserHeadInfo } = await askTogether(this.ext, async () => ({ laserHeadInfo: await this.read() }));
    this.tell(laserHeadInfo);
    return laserHeadInfo;
  }

  /** Asks again after a change. If the machine doesn't answer, the old head is forgotten. */
  async renew(): Promise<HeadInfo | undefined> {
    try {
      return await this.getLaserHeadInfo();
    } catch (error) {
      this.ext.logError('[head] not read', failureText(error));
      updateMeanwhile(this.ext, { laserHeadInfo: undefined });
      return undefined;
    }
  }

  private async read(): Promise<HeadInfo> {
    const head = (await this.ext.apis!.getLaserHeadInfo!<HeadInfo>()) ?? {};
    await this.program.follow(isLaserHead(head.type) ? head.type : undefined);
    return head;
  }

  /**
   * For everything that depends on the head: asks again if the answer got lost, or came before the machine knew its head.
   */
  async recall(): Promise<void> {
    if (isHeadTypeTransient(this.ext.deviceInfo.laserHeadInfo?.type)) await this.askAgain();
  }

  /** To be called before something burns, as the report of an exchanged head may have got lost. */
  async askAgain(): Promise<void> {
    const answer = askTwice(() => this.getLaserHeadInfo());
    await answer.catch((error) => this.ext.logWarn('recallHead', failureText(error)));
  }

  /** For pictures and heights, which need the head's calibration: waits until the machine has recognised its head. */
  async recognise(signal?: AbortSignal): Promise<void> {
    for (let read = 1; read <= READS && !signal?.aborted; read++) {
      await this.recall();
      if (!isBeingRecognised(this.ext.deviceInfo.laserHeadInfo?.type)) return;
      await sleep(PAUSE_MS);
    }
  }

  /** The native side draws the work area of this head. */
  private tell({ type, manufacture, sn }: HeadInfo): void {
    const head = { type: textOf(type), manufacture: textOf(manufacture), sn: textOf(sn) };
    this.ext.emitExtMsg('ext:cm420:laserHeadInfo', { instanceId: this.ext.instanceId, ...head });
  }

  async tellIfMissing(): Promise<void> {
    const { type } = await this.getLaserHeadInfo();
    if (!isProcessHeadMissing(type)) return;
    this.ext.emitExtMsg('ext:cm420:processHeadMissing', { instanceId: this.ext.instanceId });
  }

  /** Asks until the machine has recognised the new head. */
  async settle(): Promise<'superseded' | 'error' | 'settled' | 'exhausted'> {
    const probe = ++this.probes;
    for (let read = 1; read <= READS; read++) {
      if (probe !== this.probes) return 'superseded';
      try {
        const head = await askTwice(() => this.read());
        this.tell(head);
        if (!isHeadTypeTransient(head.type)) {
          if (read > 1) this.ext.logInfo('[head] recognised', { type: head.type, read });
          return 'settled';
        }
      } catch (error) {
        this.ext.logError('[head] not read', error);
        return 'error';
      }
      await sleep(PAUSE_MS);
    }
    this.ext.logInfo('[head] not recognised within 30 s: the native side keeps the area before');
    return 'exhausted';
  }
}
