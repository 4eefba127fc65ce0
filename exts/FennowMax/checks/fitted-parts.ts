import { failureText } from '@/common/failure-text';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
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

  constructor(private readonly ext: PartExt<'device' | 'off' | 'on'>) {}

  async updateConnectInfo(): Promise<void> {
    try {
      await askTogether(this.ext, () => this.ext.apis!.connectInfo!<FennowInfo>());
      this.isUnknown = parts.some((part) => this.ext.deviceInfo[part] === undefined);
    } catch (error) {
      this.isUnknown = true;
      this.ext.logError('updateConnectInfo', failureText(error));
    }
  }

  /** While nobody hears of it, the lid may be opened and a part be taken out. */
  forget(): void {
    this.ext.updateDeviceInfo(Object.fromEntries(parts.map((part) => [part, undefined])));
  }

  /** Pages and checks follow what the material lies on. */
  updateBoardInfo(): void {
    const { deviceInfo, page } = this.ext;
    // An untold riser that turns out to be there was not put in anew.
    const { heightenStatus = page.heightenStatus } = deviceInfo;
    const { drawerStatus = false, heightenDoorStatus = false } = deviceInfo;
    this.ext.updateReactiveData(Object.entries({ drawerStatus, heightenStatus, heightenDoorStatus }));
  }

  /** The same, read anew; what the machine does not tell stays as it was. */
  async refreshSupport(): Promise<void> {
    await this.updateConnectInfo();
    const { drawerStatus, heightenStatus, heightenDoorStatus } = this.ext.deviceInfo;
    const told = Object.entries({ drawerStatus, heightenStatus, heightenDoorStatus });
    this.ext.updateReactiveData(told.filter(([, isThere]) => isThere !== undefined));
  }
}
