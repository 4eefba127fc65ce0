import type { LinkKey } from '../../foundation/relations';
import type { Numeric } from '../../foundation/units';

export interface SwipeProps {
  /** Milliseconds from one item to the next; 0 waits for the user. */
  autoplay?: Numeric;
  vertical?: boolean;
  loop?: boolean;
  lazyRender?: boolean;
  /** Milliseconds of the way to another item. */
  duration?: Numeric;
  initialSwipe?: Numeric;
  showIndicators?: boolean;
  indicatorColor?: string;
  /** False leaves the changing to the page. */
  touchable?: boolean;
  width?: Numeric;
  height?: Numeric;
  /** The room between items that have a fixed width (vertical: height). */
  itemGap?: Numeric;
}

/** What an item knows of its container. */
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
  /** An item that is busy, playing a video for example, holds up the autoplay. */
  reportItemBusy(index: number): void;
  reportItemReady(index: number, isLeaving: boolean): void;
}

export const SWIPE: LinkKey<SwipeContract> = Symbol('ovd-swipe');
