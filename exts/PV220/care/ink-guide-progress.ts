import { askTwice } from '@/common/timing';
import type { ValueOf } from '@/common/value-set';
import { INK_GUIDE_DONE_STEP } from '../model/onboarding-steps';
import type { UvPrinter } from '../uv-printer';

/** The screens of the guide through which a printer gets its first ink. */
export const InkGuideStep = {
  Detection: 0,
  HeadPrep: 1,
  WhiteInkCycle: 2,
  ManualInk: 3,
  NeedleBreak: 4,
  Complete: 5,
} as const;
export type InkGuideStep = ValueOf<typeof InkGuideStep>;

/** How far the guide has come. The printer stores this, so that any phone can go on. */
export class InkGuideProgressStore {
  constructor(private readonly ext: Pick<UvPrinter, 'deviceInfo' | 'setDeviceConfig'>) {}

  /** The step with which the guide opens. A finished guide shows its last screen. */
  get step(): InkGuideStep {
    const step = Math.trunc(Number(this.ext.deviceInfo.guideStep ?? 0));
    if (Number.isNaN(step)) return InkGuideStep.Detection;
    return Math.min(Math.max(step, InkGuideStep.Detection), InkGuideStep.Complete) as InkGuideStep;
  }

  advanceTo(step: InkGuideStep): Promise<void> {
    return this.store(step);
  }
  markComplete(): Promise<void> {
    return this.store(INK_GUIDE_DONE_STEP);
  }

  /** After a single lost answer the user would have to repeat minutes of pumping, which costs liquid. */
  private store(guideStep: number): Promise<void> {
    return askTwice(() => this.ext.setDeviceConfig({ guideStep }));
  }
}
