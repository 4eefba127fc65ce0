import type { ValueOf } from '@/common/value-set';

/** Kinds of alarm dialogs; `fire` is the flame alarm. */
export const AlarmType = { fire: 'fire' } as const;
export type AlarmType = ValueOf<typeof AlarmType>;

/** One known error of a device. */
export interface DeviceException {
  code: string;
  /** Tells this error from others with the same code. */
  identity?: string;
  /** A message key from which missing `title` and `content` are made. */
  msg?: string;
  title?: string;
  content?: string;
  img?: string;
  darkImg?: string;
  /** The definition's `supportUrls.faqUrl` when absent. */
  faqUrl?: string;
  type?: string;
  /** Shown for every machine, not only for the current one, and before all other alarms. */
  important?: boolean;
  /** Explains why an order was refused, which may have been for another machine than the current one. */
  isRefusal?: boolean;
  /** For a flame alarm: the higher, the more serious. All levels share one alarm, which shows the highest. */
  fireLevel?: number;
  canBeIgnored?: boolean;
  /** "Ignore" only closes this alarm. The next one is shown again. */
  isNeverSilenced?: boolean;
  /** The machine doesn't tell when it is over. So an ignored one is shown again when it comes back after a while. */
  isEndUntold?: boolean;
  /** When absent, it depends on whether there is a help link. */
  isShowHowToResolve?: boolean;
  isShowCode?: boolean;
  useNativeI18n?: boolean;
  confirmAction?(...args: never[]): unknown;
  /** Replaces the analytics report when the error arrives. */
  receiveHandler?(ext: never, error: never): unknown;
  [field: string]: unknown;
}
