import type { DeviceExtBase } from '../core/base/device-ext-base';

/** From a share between 0 and 1 to whole percent: `from + share * span`, and never above `most`. */
export interface ProgressScale {
  from: number;
  span: number;
  most: number;
}

/** The differences between the updates of the models. */
export interface UpdateWay {
  /** The time between the end of the upload and the first question for the version. */
  settleMs: number;
  /** The pause between two questions. */
  pauseMs: number;
  attempts: number;
  limitMs: number;
  /**
   * After so many answers in a row with an old version, the update has failed. A single one says nothing: a machine may no
   * longer report the installation when it is about to restart.
   */
  oldAnswers: number;
  /** Whether the machine still installs. An old version says nothing then. */
  isInstalling?(ext: DeviceExtBase): boolean;
  /** The machine also renews its boards, after its own version. It must not be switched off before that has ended. */
  renewsBoards?: boolean;
  /** The upload needs the LAN. */
  needsLan: boolean;
  download: ProgressScale;
  upload: ProgressScale;
}

export const standardWay: UpdateWay = {
  settleMs: 60_000,
  pauseMs: 5000,
  attempts: 100,
  limitMs: 600_000,
  oldAnswers: 3,
  needsLan: true,
  download: { from: 0, span: 100, most: 100 },
  // The rest is left for the installation.
  upload: { from: 0, span: 100, most: 98 },
};

export function toPercent(share: number, { from, span, most }: ProgressScale): number {
  return Math.min(from + Math.floor(share * span), most);
}
