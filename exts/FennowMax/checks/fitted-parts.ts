import { failureText } from '@/common/failure-text';
import { askTwice } from '@/common/timing';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { ProgramHead } from '@/ext-framework/processing/job/program-head';
import type { FennowInfo } from '../device/fennow-info';
import type { PartExt } from '../device/fennow-max-ext';

const parts = [
  'gapCover',
  'usbKeyIsLock',
  'smokingFan',
  'purifierStatus',
  'drawerStatus',
  'heightenStatus',
  'heightenDoorStatus',
] as const;

/** What is open, fitted and plugged in, where the machine's reports may have got lost. */
export class FittedParts {
  /** The machine was asked and has not told everything: a part that seems to be missing may be there. */
  isUnknown = false;
  private readonly program: ProgramHead<string>;
  private readonly nativeProgram: ProgramHead<string>;
  private readonly ask = () => this.ext.apis!.connectInfo!<FennowInfo>();

  constructor(
    private readonly ext: PartExt<
      'appContext' | 'device' | 'fileHelper' | 'id' | 'instanceId' | 'off' | 'on' | 'programs' | 'storage'
    >,
  ) {
    const name = 'programSupport';
    this.program = new ProgramHead(ext, { name, scope: 'machine' });
    this.nativeProgram = new ProgramHead(ext, { name });
  }

  async updateConnectInfo(ask = this.ask): Promise<void> {
    try {
      await askTogether(this.ext, ask);
      this.isUnknown = parts.some((part) => this.ext.deviceInfo[part] === undefined);
      await this.followSupport();
    } catch (error) {
      this.isUnknown = true;
      this.ext.logError('updateConnectInfo', failureText(error));
    }
  }

  /** While nobody hears of it, the lid may be opened and a part be taken out. */
  forget(): void {
    this.ext.updateDeviceInfo(Object.fromEntries(parts.map((part) => [part, undefined])));
  }

  /** By which the material lies nearer to the head or further away. While nothing is in its place, nobody measures. */
  get support(): string | undefined {
    const { drawerStatus, heightenStatus } = this.ext.deviceInfo;
    const isKnown = drawerStatus !== undefined && heightenStatus !== undefined;
    return isKnown && (drawerStatus || heightenStatus) ? `${drawerStatus} ${heightenStatus}` : undefined;
  }

  /** Belongs behind each word on the base board or the riser, and where the machine becomes the current one. */
  async followSupport(): Promise<void> {
    const { support } = this;
    await Promise.all([this.program.follow(support), this.nativeProgram.follow(support)]);
  }

  /** The job was made before: the head might be driven into the material. */
  async isProgramForAnother(): Promise<boolean> {
    const { support } = this;
    if (support === undefined) return false;
    if (await this.program.isForAnother(support)) return true;
    return !this.ext.programs.design && this.nativeProgram.isForAnother(support);
  }

  /** Pages and checks follow what the material lies on. */
  updateBoardInfo(): void {
    const { deviceInfo, page } = this.ext;
    // An untold riser that turns out to be there was not put in anew.
    const { heightenStatus = page.heightenStatus } = deviceInfo;
    const { drawerStatus = false, heightenDoorStatus = false } = deviceInfo;
    this.ext.updateReactiveData(Object.entries({ drawerStatus, heightenStatus, heightenDoorStatus }));
  }

  /**
   * The same, read anew; what the machine does not tell stays as it was. For one lost answer a base board that was taken out
   * would pass for fitted.
   */
  async refreshSupport(): Promise<void> {
    await this.updateConnectInfo(() => askTwice(this.ask));
    const { drawerStatus, heightenStatus, heightenDoorStatus } = this.ext.deviceInfo;
    const told = Object.entries({ drawerStatus, heightenStatus, heightenDoorStatus });
    this.ext.updateReactiveData(told.filter(([, isThere]) => isThere !== undefined));
  }
}
