import type { ComponentInternalInstance, ComponentPublicInstance, InjectionKey, Ref, VNode } from 'vue';
import type { TooltipOptions } from '../../floating/tooltip/tooltip-directive';
import type { Interceptor } from '../../foundation/interceptor';
import type { LinkKey } from '../../foundation/relations';
import type { Numeric } from '../../foundation/units';

export interface TabsProps {
  type?: 'line' | 'segment';
  size?: 'small' | 'medium';
  color?: string;
  /** The titles stay visible while the page scrolls, at a distance of `offsetTop` from its edge. */
  sticky?: boolean;
  offsetTop?: Numeric;
  /** Titles are as wide as their texts. */
  shrink?: boolean;
  /** The name or the index of the active tab. */
  active?: Numeric;
  /** In seconds. */
  duration?: Numeric;
  animated?: boolean;
  swipeable?: boolean;
  /** All panels are shown below each other, and the active title follows the scrolling. */
  scrollspy?: boolean;
  background?: string;
  divierBackgroundColor?: string;
  lazyRender?: boolean;
  showHeader?: boolean;
  showDivider?: boolean;
  segmentDivider?: boolean;
  lineWidth?: Numeric;
  lineHeight?: Numeric;
  beforeChange?: Interceptor;
  /** With more titles than this, the bar scrolls, and the titles are as wide as their texts. */
  swipeThreshold?: Numeric;
  titleActiveColor?: string;
  titleInactiveColor?: string;
  highlight?: boolean;
  gray?: boolean;
  tooltipOptions?: TooltipOptions;
  showBottomLine?: boolean;
}

type TitleRef = (title: Element | ComponentPublicInstance | null) => void;

/** What the tabs provide for each tab. */
export interface TabsContract {
  props: TabsProps;
  id: string;
  readonly currentName: Numeric;
  readonly currentIndex: number;
  children: ComponentInternalInstance[];
  readonly scrollable: boolean;
  readonly needsFill: boolean;
  setTitleRefs(index: number): TitleRef;
  setLine(): void;
  scrollIntoView(): void;
  onRendered(name: Numeric, title: string | undefined): void;
}

export const TABS: LinkKey<TabsContract> = Symbol('ovd-tabs');

export type TapTab = (tab: ComponentInternalInstance, index: number, event: Event) => void;

/** What each tab exposes to the tabs. */
export interface TabExposed {
  id: string;
  renderTitle(onTap: TapTab, onResize?: () => void): VNode | undefined;
  renderMeasureTitle(): VNode | undefined;
}

/** For components inside a tab: whether that tab is active, and whether it and all tabs around it are. */
export const TAB_STATUS: InjectionKey<{ isActive: Ref<boolean>; isShown: Ref<boolean> }> =
  Symbol('ovd-tab-status');
