import type { Container } from 'pixi.js';
import type { OrientedBounds } from '../geometry/oriented-bounds';
import type { Bounds, Point, Size } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import type { TransformKind } from './operation-record';
import type { PointerInput } from './pointer-input';

/** Which way each handle pulls the box. */
export const RESIZE_HANDLES = {
  topLeft: { x: -1, y: -1 },
  topCenter: { x: 0, y: -1 },
  topRight: { x: 1, y: -1 },
  middleRight: { x: 1, y: 0 },
  bottomRight: { x: 1, y: 1 },
  bottomCenter: { x: 0, y: 1 },
  bottomLeft: { x: -1, y: 1 },
  middleLeft: { x: -1, y: 0 },
} as const;
export type ResizeHandle = keyof typeof RESIZE_HANDLES;
export type HandleName = ResizeHandle | 'rotator';

/** What a host gives a handle of its own. */
export interface HandleAttributes {
  /** Shown in the handle's place. It stays the host's, which destroys it. */
  component?: Container & { isActive?: boolean };
  cursor?: string;
  /** A press on the component does what the component says, and drags nothing. */
  stopEvent?: boolean;
  /** What of the selection makes the component active. */
  bindAttrKey?: 'lockRatio';
}

/** Lengths in pixels unless said otherwise. */
export interface HandleStyle {
  color: number;
  outlineColor: number;
  outlineThickness: number;
  radius: number;
  /** "tooth": squares at the corners, bars at the edges. "component": only what `shapeAttrs` holds. */
  shape: 'tooth' | 'square' | 'circle' | 'component';
  shapeAttrs: Partial<Record<HandleName, HandleAttributes>>;
  rotatorDistance: number;
  /** A box with a shorter side shows only the handles in `keepHandles`. */
  minSize: number;
  keepHandles: readonly HandleName[];
}

export interface TransformerOptions {
  handleEnabled: boolean;
  wireframeEnabled: boolean;
  outWireframeEnabled: boolean;
  rotateEnabled: boolean;
  scaleEnabled: boolean;
  translateEnabled: boolean;
  dragEnabled: boolean;
  enableDBClick: boolean;
  /** Whether a tap on nothing empties the selection. */
  enableClearSelected: boolean;
  centeredScaling: boolean;
  showRotatorLine: boolean;
  wireframeStyle: { thickness: number; color: number };
  /** Millimetres that a drag leaves of a side. */
  elementMinWidth: number;
  defaultHandleMode: string;
  handleModes: Record<string, { handleStyle?: Partial<HandleStyle> }>;
}

/** The box around the selection, with its handles. Lies on the stage and counts in pixels. */
export interface CanvasTransformer extends Container {
  readonly groupBounds: OrientedBounds;
  /** The same box in the world. */
  readonly worldBox: OrientedBounds;
  readonly options: Readonly<TransformerOptions>;
  updateOptions(options: Partial<TransformerOptions>): void;
  /** Pixels that no drag makes the box larger than; 0 is no limit. */
  readonly limitSize: Readonly<Size>;
  readonly lockAspectRatio: boolean;
  setLimitSize(width: number, height: number): void;
  changeMode(mode: string): void;
  /** The selection as one thing, for the host's panels. */
  readonly groupJSON: DisplayPatch;
  readonly worldGroupBounds: Bounds;
  readonly worldGroupBoundsCenter: Point;
  updateGroupBounds(rotation?: number): void;
  /** The view has moved: the same box lies elsewhere on the screen. */
  followView(): void;
  handleAt(input: Pick<PointerInput, 'screen' | 'pointerType'>): HandleName | undefined;
  /** What the mouse shows over the point. */
  cursorAt(input: Pick<PointerInput, 'screen' | 'pointerType'>): string;
  /**
   * A drag says where the box is in the world, so that thousands of displays aren't measured at each of its steps.
   * Without a box they are measured again.
   */
  follow(box?: OrientedBounds): void;

  // For plugins and commands. Each announces a step; `commit` makes one record of all.
  translateSelected(offset: { deltaX?: number; deltaY?: number }): void;
  flipSelected(axes: { flipX?: boolean; flipY?: boolean }): void;
  rotateSelected(degrees: number): void;
  updateGroupSize(width?: number, height?: number, isLocked?: boolean): void;
  updateGroupPosition(x?: number, y?: number): void;
  commit(options?: { type?: TransformKind }): void;
}
