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
  /** In screen pixels: the space that the host's bars cover. */
  offsetX?: number;
  offsetY?: number;
  offsetRight?: number;
  offsetBottom?: number;
  /** The misspelling has to stay, as every host uses it. */
  isRezieAlign?: boolean;
  grid?: Loose<typeof defaultGridConfig> & Record<string, unknown>;
  /** Limits the wheel to the surface itself. By default it also works over the host's elements above it. */
  wheelOnView?: boolean;
}

export interface PointerConfig {
  multiSelect?: { enabled: boolean };
  groupSelect?: { enabled: boolean };
  hoverEnabled?: boolean;
  lockSelectEnabled?: boolean;
  accuratePointSelectEnabled?: boolean;
}

/** The options with which a host creates a canvas. */
export interface CanvasOptions {
  appConfig?: {
    /** The element to draw on. By default a new one is created. */
    view?: HTMLCanvasElement;
    /** The surface follows the size of this element. */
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

/** Which displays a query finds. By default hidden and locked ones are included. */
export interface DisplayQueryOptions {
  scope?: 'displayLayer' | 'tempLayer' | 'all';
  ids?: readonly string[];
  excludeIds?: readonly string[];
  excludeHidden?: boolean;
  excludeLock?: boolean;
  excludeOutSide?: boolean;
  /** By default this is the world. */
  outSideRange?: Rect;
  outSideTolerance?: number;
  excludeNoVisiblePainted?: boolean;
  /** Also finds displays inside of others that were found. */
  includeChildren?: boolean;
  excludeRecurseChildrenTypes?: readonly string[];
  includeNotInteractive?: boolean;
}
