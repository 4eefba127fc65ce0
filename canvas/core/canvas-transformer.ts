import type { Container } from 'pixi.js';
import type { OrientedBounds } from '../geometry/oriented-bounds';
import type { Bounds, Point, Size } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import type { TransformKind } from './operation-record';
import type { PointerInput } from './pointer-input';

/** The direction in which each handle moves the edges of the box. */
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

/** A host's settings for a single handle. */
export interface HandleAttributes {
  /** Shown instead of the handle. It belongs to the host, which also destroys it. */
  component?: Container & { isActive?: boolean };
  cursor?: string;
  /** With this, a press on the component is only handled by the component, and drags nothing. */
  stopEvent?: boolean;
  /** The component is shown as active if the selection has this attribute. */
  bindAttrKey?: 'lockRatio';
}

/** Lengths are in pixels unless stated otherwise. */
export interface HandleStyle {
  color: number;
  outlineColor: number;
  outlineThickness: number;
  radius: number;
  /** "tooth" has squares at the corners and bars at the edges. "component" only shows the components in `shapeAttrs`. */
  shape: 'tooth' | 'square' | 'circle' | 'component';
  shapeAttrs: Partial<Record<HandleName, HandleAttributes>>;
  rotatorDistance: number;
  /** If a side of the box is shorter, only the handles in `keepHandles` are shown. */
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
  /** Whether a tap on an empty place clears the selection. */
  enableClearSelected: boolean;
  centeredScaling: boolean;
  showRotatorLine: boolean;
  wireframeStyle: { thickness: number; color: number };
  /** In millimetres. A drag can't make a side shorter. */
  elementMinWidth: number;
  defaultHandleMode: string;
  handleModes: Record<string, { handleStyle?: Partial<HandleStyle> }>;
}

/** The box around the selection, with its handles. It lies on the stage and is measured in pixels. */
export interface CanvasTransformer extends Container {
  readonly groupBounds: OrientedBounds;
  /** The same box in world coordinates. */
  readonly worldBox: OrientedBounds;
  readonly options: Readonly<TransformerOptions>;
  updateOptions(options: Partial<TransformerOptions>): void;
  /** The largest size that a drag can give the box, in pixels. 0 means no limit. */
  readonly limitSize: Readonly<Size>;
  readonly lockAspectRatio: boolean;
  setLimitSize(width: number, height: number): void;
  changeMode(mode: string): void;
  /** The selection as a single object, for the host's panels. */
  readonly groupJSON: DisplayPatch;
  readonly worldGroupBounds: Bounds;
  readonly worldGroupBoundsCenter: Point;
  updateGroupBounds(rotation?: number): void;
  /** Called when the view has moved, which changes the box's place on the screen. */
  followView(): void;
  handleAt(input: Pick<PointerInput, 'screen' | 'pointerType'>): HandleName | undefined;
  /** The mouse cursor over the point. */
  cursorAt(input: Pick<PointerInput, 'screen' | 'pointerType'>): string;
  /**
   * Called at each step of a drag with the box's place in the world, so that thousands of displays need not be measured.
   * Without a box, they are measured again.
   */
  follow(box?: OrientedBounds): void;

  // For plugins and commands. Each call is announced as a step, and `commit` makes one record of all steps.
  translateSelected(offset: { deltaX?: number; deltaY?: number }): void;
  flipSelected(axes: { flipX?: boolean; flipY?: boolean }): void;
  rotateSelected(degrees: number): void;
  updateGroupSize(width?: number, height?: number, isLocked?: boolean): void;
  updateGroupPosition(x?: number, y?: number): void;
  commit(options?: { type?: TransformKind }): void;
}
