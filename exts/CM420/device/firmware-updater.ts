import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { PackageFirmware, type StateListener } from '@/ext-framework/firmware/package-firmware';
import type { UpdateStatus } from '@/ext-framework/firmware/update-run';
import { standardWay, type UpdateWay } from '@/ext-framework/firmware/update-ways';
import type { Cm420Ext } from './cm420-ext';
import type { Cm420Info } from './cm420-info';
import { checkIdle } from './order-checks';

const UPGRADING = 'Upgrade';
/** The progress from the end of the upload until the machine installs, in percent. */
const INSTALLED = 98;

const stateOf = ({ deviceInfo }: DeviceExtBase) => (deviceInfo as Cm420Info).status?.workStatus;

const way: UpdateWay = {
  ...standardWay,
  settleMs: 5000,
  isInstalling: (ext) => stateOf(ext) === UPGRADING,
  download: { from: 0, span: 50, most: 50 },
  upload: { from: 50, span: 48, most: INSTALLED },
};

const outcomes: Readonly<Partial<Record<string, 'success' | 'fail'>>> = {
  success: 'success',
  failed: 'fail',
};

export class Cm420FirmwareUpdater extends PackageFirmware {
  declare readonly ext: Cm420Ext;
  private stateListener: StateListener | null = null;
  override way = way;
  protected override readonly upgradeState = UPGRADING;
  protected override readonly limits = { upload: 900_000, leave: 300_000, poll: 3000 };

  protected override askForState(): Promise<unknown> {
    return this.ext.apis!.deviceStateSync!();
  }
  protected override listenToStates(listener: StateListener | null): void {
    this.stateListener = listener;
  }
  /** To be called when the machine has reported its state. */
  hearState(workState: string): void {
    try {
      this.stateListener?.(workState);
    } catch (error) {
      this.ext.logError('firmware: the state was not taken', error);
    }
  }

  /** The native screens follow the update by these messages. */
  override publishStatus({ step, progress, error }: UpdateStatus): void {
    const { ext } = this;
    if (step === 'changeLog') return;
    const status = outcomes[step] ?? 'running';
    if (status === 'success' && ext.pendingFirmwareTargetVersion) {
      ext.applyLocalFirmwareVersion(ext.pendingFirmwareTargetVersion);
    }
    if (status !== 'running') ext.pendingFirmwareTargetVersion = null;
    const least = step === 'updating' ? INSTALLED : status === 'success' ? 100 : 0;
    ext.emitExtMsg('ext:update:firmware', {
      status,
      progress: Math.max(progress, least),
      totalCount: 1,
      currentCount: 1,
      step,
      ...(error && { error }),
    });
  }

  override async getCurrentFirmwareVersion(): Promise<string> {
    const info = await this.ext.apis!.deviceInfo<{ version?: string } | undefined>();
    return info?.version ?? '';
  }

  /** Settles once the update has begun. */
  async begin(found?: FirmwareCheckResult | null): Promise<void> {
    const { ext, lock } = this;
    if (lock.isHeld) throw { code: 2, message: 'Failed to start upgrade' };
    const giveBack = lock.take();
    try {
      await checkIdle(ext, { allowUpgrading: true });
    } catch (error) {
      giveBack();
      throw error;
    }
    // The update may have been found for another machine, which was the current one before.
    if (found?.files?.some(({ id }) => id === this.mainFirmware)) this.checkResult = found;
    void this.install(giveBack);
  }

  private async install(giveBack: () => void): Promise<void> {
    const isNewer = this.checkResult?.shouldUpdate || (await this.findAgain());
    giveBack();
    if (!isNewer) return this.publishStatus({ step: 'failed', progress: 0, error: 'download' });
    this.ext.pendingFirmwareTargetVersion = this.checkResult?.latestVersion ?? null;
    await this.run.start();
  }

  /** Looks for the update again, as the user may have been asked long ago. */
  private async findAgain(): Promise<boolean> {
    try {
      return (await this.checkHasUpdate())?.shouldUpdate === true;
    } catch {
      return false;
    }
  }
}
