import type { PointerInput } from '../../core/pointer-input';
import type { Point, Rect } from '../../geometry/types';
import type { ImageProcessToolName } from '../../vocab/tools';
import type { ImageProcessController } from './pixel-processor';
import type { WorkingPicture } from './working-picture';

export type MountMode = 'stage' | 'viewport';

/** A host's settings for a tool. Numbers may be texts, as they come from input fields. */
export interface ImageToolAttributes {
  /** The eraser's width, in screen pixels in the mount mode "stage", else in millimetres. */
  size?: number | string;
  /** How much a colour may differ from the tapped one for the magic wand. */
  aberration?: number | string;
  showToolBar?: boolean;
  /** Shows a crop box at once. The two corners are in pixels of the picture. */
  defaultArea?: [[number, number], [number, number]];
  isStickEnlarge?: boolean;
  isSyncScale?: boolean;
}

/** The part of the picture editor that its tools can use. */
export interface ImageToolHost {
  readonly picture: WorkingPicture;
  readonly processController: ImageProcessController;
  readonly mountMode?: MountMode;
  /** True while a step is computed or stored. No other step can begin then. */
  readonly locking: boolean;
  /** How many screen pixels a millimetre of the tools has. 1 if the tools use screen pixels. */
  readonly toolScale: number;
  toPicture(screen: Point): Point;
  /** Called after painting on an area: shows it now, and records it with the next step. */
  paint(area?: Rect): void;
  /** Records one step for undo and redo. */
  onRecord(): void;
  /** Removes what was painted since the last step. */
  revert(): void;
  /** Runs work on another thread. No other step can begin meanwhile. */
  runAside(work: (isWanted: () => boolean) => Promise<boolean>): void;
}

export interface ImageProcessTool {
  readonly name: ImageProcessToolName;
  readonly cursor: string;
  start(input: PointerInput): void;
  update(input: PointerInput): void;
  end(input: PointerInput): void;
  /** Called when a press is cancelled. */
  abort(): void;
  updateAttr(attributes: ImageToolAttributes): void;
  cancel?(): void;
  confirm?(): unknown;
  actived?(): void;
  unactived?(): void;
  destroy?(): void;
}

export const numberOf = (value: unknown): number => Number(value) || 0;
