import type { Rect } from '../geometry/types';
import type { defaultGridConfig, defaultTransformerConfig, defaultViewportConfig } from '../vocab/defaults';
import type { ViewportAlignMode } from '../vocab/layout';
import type { ModifierKey } from '../vocab/tools';

type Loose<T> = {
  -readonly [K in keyof T]?: T[K] extends number ? number : T[K] extends boolean ? boolean : T[K];
};

export interface Sides {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

export interface ViewportConfig extends Loose<typeof defaultViewportConfig> {
  worldWidth: number;
  worldHeight: number;
  worldPadding?: Partial<Sides>;
  align?: ViewportAlignMode;
  /** Screen pixels that the host's bars cover. */
  offsetX?: number;
  offsetY?: number;
  offsetRight?: number;
  offsetBottom?: number;
  /** Spelt so by every host. */
  isRezieAlign?: boolean;
  grid?: Loose<typeof defaultGridConfig> & Record<string, unknown>;
  /** The wheel works on the surface alone, and not over what lies above it. */
  wheelOnView?: boolean;
}

export interface PointerConfig {
  multiSelect?: { enabled: boolean };
  groupSelect?: { enabled: boolean };
  hoverEnabled?: boolean;
  lockSelectEnabled?: boolean;
  accuratePointSelectEnabled?: boolean;
}

/** What a host gives to a new canvas. */
export interface CanvasOptions {
  appConfig?: {
    /** The surface to draw on; a new one without it. */
    view?: HTMLCanvasElement;
    /** Whose size the surface follows. */
    resizeTo?: HTMLElement;
    width?: number;
    height?: number;
    resolution?: number;
    antialias?: boolean;
    backgroundColor?: number;
    backdrop?: string;
  };
  viewportConfig: ViewportConfig;
  selectorConfig?: { fillColor?: number; fillAlpha?: number; active?: boolean };
  transformerConfig?: Loose<typeof defaultTransformerConfig> & Record<string, unknown>;
  hitAreaConfig?: { enabled?: boolean };
  textCurveConfig?: Record<string, unknown>;
  cursorConfig?: { name: string; url: string; style: string }[];
  imageProcessConfig?: Record<string, unknown>;
  shareContext?: boolean;
  pointerInteractionConfig?: PointerConfig;
  shortcutKeyConfig?: { multiSelectKey?: ModifierKey | string };
  vectorEditorConfig?: {
    enable?: boolean;
    lifeCycleConfig?: { onStart?(): void } & Record<string, unknown>;
  } & Record<string, unknown>;
  extConfig?: Record<string, unknown>;
}

/** Which displays a query finds. Without a word on them hidden and locked ones count. */
export interface DisplayQueryOptions {
  scope?: 'displayLayer' | 'tempLayer' | 'all';
  ids?: readonly string[];
  excludeIds?: readonly string[];
  excludeHidden?: boolean;
  excludeLock?: boolean;
  excludeOutSide?: boolean;
  /** The world when it is absent. */
  outSideRange?: Rect;
  outSideTolerance?: number;
  excludeNoVisiblePainted?: boolean;
  /** Also what lies inside of displays that were found. */
  includeChildren?: boolean;
  excludeRecurseChildrenTypes?: readonly string[];
  includeNotInteractive?: boolean;
}
