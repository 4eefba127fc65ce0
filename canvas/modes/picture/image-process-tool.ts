import type { PointerInput } from '../../core/pointer-input';
import type { Point, Rect } from '../../geometry/types';
import type { ImageProcessToolName } from '../../vocab/tools';
import type { ImageProcessController } from './pixel-processor';
import type { WorkingPicture } from './working-picture';

export type MountMode = 'stage' | 'viewport';

/** What a host may say when it takes a tool. Numbers may come as texts from its fields. */
export interface ImageToolAttributes {
  /** The eraser's width: pixels on the screen in the mount mode "stage", else millimetres. */
  size?: number | string;
  /** How much a colour may differ for the wand. */
  aberration?: number | string;
  showToolBar?: boolean;
  /** A crop box at once: two corners in pixels of the picture. */
  defaultArea?: [[number, number], [number, number]];
  isStickEnlarge?: boolean;
  isSyncScale?: boolean;
}

/** What the tools see of the process. */
export interface ImageToolHost {
  readonly picture: WorkingPicture;
  readonly processController: ImageProcessController;
  readonly mountMode?: MountMode;
  /** A step is computed or stored: no other one may begin. */
  readonly locking: boolean;
  /** Pixels of the screen for each of the tools' millimetres; 1 where they count in pixels of the screen. */
  readonly toolScale: number;
  toPicture(screen: Point): Point;
  /** Something was painted there: shown now, recorded with the step. */
  paint(area?: Rect): void;
  /** One step for undo and redo. */
  onRecord(): void;
  /** Takes back what was painted since the last step. */
  revert(): void;
  /** Work beside the page; other steps wait outside meanwhile. */
  runAside(work: (isWanted: () => boolean) => Promise<boolean>): void;
}

export interface ImageProcessTool {
  readonly name: ImageProcessToolName;
  readonly cursor: string;
  start(input: PointerInput): void;
  update(input: PointerInput): void;
  end(input: PointerInput): void;
  /** The press ends without effect. */
  abort(): void;
  updateAttr(attributes: ImageToolAttributes): void;
  cancel?(): void;
  confirm?(): unknown;
  actived?(): void;
  unactived?(): void;
  destroy?(): void;
}

export const numberOf = (value: unknown): number => Number(value) || 0;
