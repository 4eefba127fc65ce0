import type { DeviceExtBase } from '../core/base/device-ext-base';

/** From a share between 0 and 1 to whole percent: `from + share * span`, and never above `most`. */
export interface ProgressScale {
  from: number;
  span: number;
  most: number;
}

/** What tells the update of one model from that of another. */
export interface UpdateWay {
  /** From the end of the upload until the machine is asked for its version. */
  settleMs: number;
  /** Between two questions. */
  pauseMs: number;
  attempts: number;
  limitMs: number;
  /** So many answers with an old version in a row mean that the update has failed. */
  oldAnswers: number;
  /** An old version says nothing while the machine still installs. */
  isInstalling?(ext: DeviceExtBase): boolean;
  /** Behind its own version its boards are renewed, and nobody may switch it off before their end. */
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
  oldAnswers: 1,
  needsLan: true,
  download: { from: 0, span: 100, most: 100 },
  // The rest belongs to the installing.
  upload: { from: 0, span: 100, most: 98 },
};

export function toPercent(share: number, { from, span, most }: ProgressScale): number {
  return Math.min(from + Math.floor(share * span), most);
}
