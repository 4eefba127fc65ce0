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

/** Keeps track of what is open, fitted and plugged in. Asks the machine where its reports may have got lost. */
export class FittedParts {
  /** The machine has not answered completely, so a part that seems to be missing may be there. */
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

  /** While the machine is disconnected, the lid may be opened and parts be taken out. */
  forget(): void {
    this.ext.updateDeviceInfo(Object.fromEntries(parts.map((part) => [part, undefined])));
  }

  /**
   * What the material lies on, which decides how near it is to the head. Undefined while unknown, and while nothing is in
   * place, as then nobody measures.
   */
  get support(): string | undefined {
    const { drawerStatus, heightenStatus } = this.ext.deviceInfo;
    const isKnown = drawerStatus !== undefined && heightenStatus !== undefined;
    return isKnown && (drawerStatus || heightenStatus) ? `${drawerStatus} ${heightenStatus}` : undefined;
  }

  /** To be called after each report on the base board or the riser, and when the machine becomes the current one. */
  async followSupport(): Promise<void> {
    const { support } = this;
    await Promise.all([this.program.follow(support), this.nativeProgram.follow(support)]);
  }

  /** Whether the job was made for another support, with which the head might be driven into the material. */
  async isProgramForAnother(): Promise<boolean> {
    const { support } = this;
    if (support === undefined) return false;
    if (await this.program.isForAnother(support)) return true;
    return !this.ext.programs.design && this.nativeProgram.isForAnother(support);
  }

  /** Shows pages and checks what the material lies on. */
  updateBoardInfo(): void {
    const { deviceInfo, page } = this.ext;
    // While the riser's state is unknown, the last one stays: otherwise it would seem to be newly put in later.
    const { heightenStatus = page.heightenStatus } = deviceInfo;
    const { drawerStatus = false, heightenDoorStatus = false } = deviceInfo;
    this.ext.updateReactiveData(Object.entries({ drawerStatus, heightenStatus, heightenDoorStatus }));
  }

  /**
   * The same after asking the machine. Parts that it doesn't tell stay as they were, so it is asked twice: otherwise, after
   * one lost answer, a base board that was taken out would still count as fitted.
   */
  async refreshSupport(): Promise<void> {
    await this.updateConnectInfo(() => askTwice(this.ask));
    const { drawerStatus, heightenStatus, heightenDoorStatus } = this.ext.deviceInfo;
    const told = Object.entries({ drawerStatus, heightenStatus, heightenDoorStatus });
    this.ext.updateReactiveData(told.filter(([, isThere]) => isThere !== undefined));
  }
}
