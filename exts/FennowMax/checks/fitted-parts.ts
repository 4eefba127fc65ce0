import { failureText } from '@/common/failure-text';
import type { FennowInfo } from '../device/fennow-info';
import type { PartExt } from '../device/fennow-max-ext';

/** What is open, fitted and plugged in, where the machine's reports may have got lost. */
export class FittedParts {
  /** The machine was asked and has not answered: a part that seems to be missing may be there. */
  isUnknown = false;

  constructor(private readonly ext: PartExt) {}

  async updateConnectInfo(): Promise<void> {
    try {
      this.ext.updateDeviceInfo(await this.ext.apis!.connectInfo!<FennowInfo>());
      this.isUnknown = false;
    } catch (error) {
      this.isUnknown = true;
      this.ext.logError('updateConnectInfo', failureText(error));
    }
  }

  /** Pages and checks follow what the material lies on. */
  updateBoardInfo(): void {
    const { drawerStatus = false, heightenStatus = false, heightenDoorStatus = false } = this.ext.deviceInfo;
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
