import type { ValueOf } from '@/common/value-set';

/** Kinds of alarm dialogs; `fire` is the flame alarm. */
export const AlarmType = { fire: 'fire' } as const;
export type AlarmType = ValueOf<typeof AlarmType>;

/** One known error of a device. */
export interface DeviceException {
  code: string;
  /** Tells it from others with the same code. */
  identity?: string;
  /** Base key: gives `title` and `content` where they are missing. */
  msg?: string;
  title?: string;
  content?: string;
  img?: string;
  darkImg?: string;
  /** The definition's `supportUrls.faqUrl` when absent. */
  faqUrl?: string;
  type?: string;
  /** Is told whichever machine is the current one, and shows ahead of the others. */
  important?: boolean;
  /** Tells the user why his order is refused, which may be for another machine than the current one. */
  isRefusal?: boolean;
  /** Of a flame: the graver, the higher. All levels are one alarm, which tells the gravest. */
  fireLevel?: number;
  canBeIgnored?: boolean;
  /** "Ignore" closes it, but the next one shows again. */
  isNeverSilenced?: boolean;
  /** When absent: whether there is a help link. */
  isShowHowToResolve?: boolean;
  isShowCode?: boolean;
  useNativeI18n?: boolean;
  confirmAction?(...args: never[]): unknown;
  /** Replaces the analytics report when the error arrives. */
  receiveHandler?(ext: never, error: never): unknown;
  [field: string]: unknown;
}
