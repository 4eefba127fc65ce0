import type { LinkKey } from '../../foundation/relations';
import type { GivenStatus } from './step-look';

/** Colours and icons of the steps. The colours of texts come first, then those of backgrounds. */
export interface StepsLook {
  activeColor?: string;
  inactiveColor?: string;
  finishColor?: string;
  errorColor?: string;
  activeCircleColor?: string;
  inactiveCircleColor?: string;
  finishCircleColor?: string;
  errorCircleColor?: string;
  activeIcon?: string;
  inactiveIcon?: string;
  finishIcon?: string;
  errorIcon?: string;
}

export interface StepsProps extends StepsLook {
  type?: string;
  /** The index of the current step. */
  active?: number;
  direction?: 'horizontal' | 'vertical';
  /** The status of the current step, such as "error" when it has failed. */
  processStatus?: GivenStatus;
  /** The status of the steps before it. */
  finishStatus?: GivenStatus;
}

export interface StepsContract {
  readonly type: string;
  readonly active: number;
  readonly processStatus?: GivenStatus;
  readonly finishStatus?: GivenStatus;
  readonly direction: 'horizontal' | 'vertical';
  readonly look: StepsLook;
  onClickStep(index: number): void;
}

export const STEPS: LinkKey<StepsContract> = Symbol('ovd-steps');

export const DOT_LOOK: StepsLook = {
  activeColor: 'var(--ovd-primary-color)',
  inactiveColor: 'var(--ovd-steps-inactive-color)',
  finishColor: 'var(--ovd-primary-color)',
  errorColor: 'var(--ovd-error-color)',
};

export const CIRCLE_LOOK: StepsLook = {
  activeColor: 'var(--ovd-button-primary-color)',
  activeCircleColor: 'var(--ovd-primary-color)',
  inactiveColor: 'var(--ovd-text-secondary)',
  inactiveCircleColor: 'var(--ovd-steps-circle-background)',
  finishColor: 'var(--ovd-button-primary-color)',
  finishCircleColor: 'var(--ovd-primary-color)',
  errorColor: 'var(--ovd-steps-error-color)',
  errorCircleColor: 'var(--ovd-red-50)',
};
