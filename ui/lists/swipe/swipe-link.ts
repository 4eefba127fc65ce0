import type { LinkKey } from '../../foundation/relations';
import type { Numeric } from '../../foundation/units';

export interface SwipeProps {
  /** The time between two items in milliseconds. With 0 only the user changes them. */
  autoplay?: Numeric;
  vertical?: boolean;
  loop?: boolean;
  lazyRender?: boolean;
  /** The duration of the movement to another item, in milliseconds. */
  duration?: Numeric;
  initialSwipe?: Numeric;
  showIndicators?: boolean;
  indicatorColor?: string;
  /** If false, only the page changes the item. */
  touchable?: boolean;
  width?: Numeric;
  height?: Numeric;
  /** The gap between items with a fixed width, or a fixed height if `vertical`. */
  itemGap?: Numeric;
}

/** What an item gets from its container. */
export interface SwipeContract {
  props: SwipeProps;
  /** An item's length along the axis, once it is known. */
  readonly size: number;
  readonly gap: number;
  state: { rect: { width: number; height: number } };
  readonly count: number;
  readonly activeIndicator: number;
  readonly activeBusyItemIndex: number;
  readonly isTransitionEnabled: boolean;
  /** The autoplay waits while an item is busy, for example playing a video. */
  reportItemBusy(index: number): void;
  reportItemReady(index: number, isLeaving: boolean): void;
}

export const SWIPE: LinkKey<SwipeContract> = Symbol('ovd-swipe');
