import { failureText } from '@/common/failure-text';
import { afterWork } from '@/ext-framework/core/runs/after-work';
import { assertHandsMayReachIn } from '../calibration/checks';
import { offerToEndMode } from '../checks/busy';
import { requireSettings } from '../device/readings';
import { nextOnboardingStep, type OnboardingStepId, pendingOnboardingSteps } from '../model/onboarding-steps';
import type { UvPrinter } from '../uv-printer';

export interface OnboardingDecision {
  action: 'none' | 'welcome' | 'resume';
  /** All steps that are shown, finished ones too. */
  segments: OnboardingStepId[];
  /** The step to go on with. */
  focus: OnboardingStepId | '';
}

const nothing: OnboardingDecision = { action: 'none', segments: [], focus: '' };

/**
 * Leads the user through the set-up of a new printer. Only the design app does that; the other one leaves it to the user.
 */
export class OnboardingService {
  /** The connection on which the set-up was offered. */
  private offeredOn: unknown;

  constructor(private readonly ext: UvPrinter) {}

  /** To be asked again after each step. Fails when the printer doesn't tell how far its set-up is, as it need not be new. */
  async decide(): Promise<OnboardingDecision> {
    const { ext } = this;
    const decision = this.decideByInfo();
    if (decision.action === 'none') return decision;
    // Another phone may have continued the set-up.
    await requireSettings(ext, { anew: true, needed: 'guideStep' });
    const next = this.decideByInfo();
    // Before a welcome this isn't needed, as its first step, the ink guide, checks it by itself.
    if (next.action === 'resume') await assertHandsMayReachIn(ext);
    return next;
  }

  private decideByInfo(): OnboardingDecision {
    const { appContext, deviceInfo } = this.ext;
    if (appContext.appType !== 'vyx') return nothing;
    const segments = pendingOnboardingSteps(deviceInfo);
    const focus = nextOnboardingStep(deviceInfo);
    if (!focus) return nothing;
    return focus === segments[0] ? { ...nothing, action: 'welcome' } : { action: 'resume', segments, focus };
  }

  /** Once on each connection, as the printer's settings are also read again during the set-up. */
  emitAutoStartIfNeeded(): void {
    const { ext } = this;
    const { guideStep, initCaliComplete, cisAlignCaliComplete, standbyTime } = ext.deviceInfo;
    const told = [guideStep, initCaliComplete, cisAlignCaliComplete, standbyTime];
    // A printer that has told nothing need not be new. A new one may tell only how long it has been on.
    const isTold = told.some((value) => value !== undefined);
    if (!isTold || ext.device === this.offeredOn || ext.runs.isUnderWay()) return;
    if (this.decideByInfo().action === 'none') return;
    this.offeredOn = ext.device;
    if (!ext.isMoving) return void ext.emitExtMsg('ext:onboarding:auto', {});
    const offerAnew = () => void this.offerAnew();
    afterWork(ext, offerAnew, () => ext.isMoving);
    // The phone that has begun the printer's mode may be gone. A mode in which this phone has left the printer ends by
    // itself.
    if (!ext.runs.owes(ext.deviceInfo.currentDeviceMode ?? '')) offerToEndMode(ext);
  }

  /** Another phone may have finished the set-up meanwhile. */
  private async offerAnew(): Promise<void> {
    const { ext } = this;
    this.offeredOn = undefined;
    try {
      await requireSettings(ext, { anew: true, needed: 'guideStep' });
      this.emitAutoStartIfNeeded();
    } catch (error) {
      ext.logError('the set-up is not offered', failureText(error));
    }
  }
}
