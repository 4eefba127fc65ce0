import type { StepsLook } from './steps-link';

export type StepStatus = 'finish' | 'process' | 'waiting';

/** A status that the bar sets for its current step, or for all completed ones. */
export type GivenStatus = StepStatus | 'error';

interface Progress {
  active: number;
  processStatus?: GivenStatus;
  finishStatus?: GivenStatus;
}

export function statusOf(
  index: number,
  { active, processStatus, finishStatus }: Progress,
): { status: StepStatus; error: boolean } {
  if (index > active) return { status: 'waiting', error: false };
  const status = index < active ? 'finish' : 'process';
  const given = index < active ? finishStatus : processStatus;
  return given === 'error' ? { status, error: true } : { status: given ?? status, error: false };
}

export interface StepIcon {
  /** The slot that replaces the icon. */
  slot: 'error-icon' | 'active-icon' | 'finish-icon' | 'inactive-icon';
  /** The name of the icon. Without a name, the number of the step is shown. */
  name?: string;
  modifier?: 'error' | 'process' | 'finish';
  color?: string;
}

interface Step {
  type: string;
  status: StepStatus;
  error?: boolean;
  look: StepsLook;
}

export function stepIcon({ type, status, error, look }: Step): StepIcon {
  const isNumber = type === 'number';
  const dot = 'step-small';
  if (error) {
    const name = look.errorIcon ?? (isNumber ? 'close' : dot);
    return { slot: 'error-icon', name, modifier: 'error', color: look.errorColor };
  }
  if (status === 'process' && type === 'dot') {
    return {
      slot: 'active-icon',
      name: look.activeIcon ?? dot,
      modifier: 'process',
      color: look.activeColor,
    };
  }
  if (status === 'finish') {
    const name = look.finishIcon ?? (isNumber ? 'checkmark' : dot);
    return { slot: 'finish-icon', name, modifier: 'finish', color: look.finishColor };
  }
  if (isNumber) return { slot: 'inactive-icon' };
  return { slot: 'inactive-icon', name: look.inactiveIcon ?? dot, color: look.inactiveColor };
}

/** The current step keeps its colours when it has failed. Only its icon shows the error. */
export function circleStyle({ type, status, error, look }: Step) {
  if (type === 'dot') return undefined;
  if (status === 'process') return { color: look.activeColor, background: look.activeCircleColor };
  if (error) return { color: look.errorColor, background: look.errorCircleColor };
  if (status === 'waiting') return { color: look.inactiveColor, background: look.inactiveCircleColor };
  return { color: look.finishColor, background: look.finishCircleColor };
}

export function lineColor({ type, status, look }: Step): string | undefined {
  const isFinished = status === 'finish';
  if (type === 'dot') return isFinished ? look.finishColor : look.inactiveColor;
  return isFinished ? look.activeCircleColor : look.inactiveCircleColor;
}
