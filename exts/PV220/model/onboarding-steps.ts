/** The steps in which a new printer is set up. */
export type OnboardingStepId = 'inkGuide' | 'init' | 'scanAlign';

export interface SetUpProgress {
  guideStep?: number;
  initCaliComplete?: unknown;
  cisAlignCaliComplete?: unknown;
}

export interface OnboardingStep {
  id: OnboardingStepId;
  isFinished(info: SetUpProgress): boolean;
  /** Without this, the step is always shown. */
  isShown?(context: object): boolean;
}

export const INK_GUIDE_DONE_STEP = 6;

export const onboardingSteps: readonly OnboardingStep[] = [
  { id: 'inkGuide', isFinished: ({ guideStep = 0 }) => guideStep >= INK_GUIDE_DONE_STEP },
  { id: 'init', isFinished: ({ initCaliComplete }) => Boolean(initCaliComplete) },
  { id: 'scanAlign', isFinished: ({ cisAlignCaliComplete }) => Boolean(cisAlignCaliComplete) },
];

const shown = (context: object) => onboardingSteps.filter(({ isShown }) => isShown?.(context) ?? true);

/** All steps while one of them is unfinished, else none. */
export function pendingOnboardingSteps(info: SetUpProgress, context: object = {}): OnboardingStepId[] {
  const steps = shown(context);
  return steps.every(({ isFinished }) => isFinished(info)) ? [] : steps.map(({ id }) => id);
}

export const nextOnboardingStep = (info: SetUpProgress, context: object = {}): OnboardingStepId | undefined =>
  shown(context).find(({ isFinished }) => !isFinished(info))?.id;
