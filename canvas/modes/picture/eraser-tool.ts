/*
 * Turns a press, its moves and its release into erased strokes on the picture. The host converts
 * screen points to picture pixels, the process controller erases along them and returns the
 * changed area, and the host paints that area. A set lastPoint means that a stroke is open, so
 * moves and releases without one affect just the ring. A stroke ends either in end, which may
 * record it, or in abort, which has the host revert it.
 */
import { type Container, Graphics } from 'pixi.js';
import type { PointerInput } from '../../core/pointer-input';
import { matrixIn } from '../../displays/transforms';
import type { Point } from '../../geometry/types';
import {
  type ImageProcessTool,
  type ImageToolAttributes,
  type ImageToolHost,
  numberOf,
} from './image-process-tool';

const RING = { light: 0xffffff, dark: 0x333333 } as const;

const middle = (one: Point, other: Point): Point => ({ x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 });

/** A round brush that makes the picture transparent. A ring shows its size. */
export class EraserTool implements ImageProcessTool {
  readonly name = 'eraser';
  /** Hidden, as the ring replaces it. */
  readonly cursor = 'none';
  /** The width of the brush. 0 switches the eraser off. */
  size = 0;
  private readonly ring = new Graphics({ visible: false, eventMode: 'none' });
  /** In pixels of the picture. */
  private points: Point[] = [];
  /**
   * Where the next curve begins. It also serves as the flag for an open stroke, so it must be
   * cleared whenever a stroke ends.
   */
  private lastPoint?: Point;
  private isInPicture = false;

  constructor(
    private readonly host: ImageToolHost,
    private readonly stage: Container,
  ) {
    stage.addChild(this.ring);
  }

  private get isPointerDown(): boolean {
    return !!this.lastPoint;
  }

  /** The brush's radius in pixels of the picture, and its height divided by its width. */
  private get brush() {
    const { picture, toolScale } = this.host;
    const { a, d } = matrixIn(picture, this.stage);
    // The stage may stretch the picture unevenly. With a = 2 and d = 1 the ratio is 2: a brush
    // twice as high as wide in picture pixels looks round on the stage.
    return { radius: (this.size * toolScale) / a, ratio: a / d };
  }

  start({ screen }: PointerInput): void {
    this.showRing(screen);
    if (this.size === 0) return;
    const point = this.host.toPicture(screen);
    this.points = [point];
    this.lastPoint = point;
    this.isInPicture = false;
    this.erase(point);
  }

  update({ screen, isInView = true }: PointerInput): void {
    this.showRing(screen, isInView);
    if (!this.isPointerDown) return;
    this.points.push(this.host.toPicture(screen));
    // The dot from start covers the beginning until a fourth point arrives. From then on each move
    // adds one curve.
    if (this.points.length <= 3) return;
    const [control, next] = this.points.slice(-2) as [Point, Point];
    // Ending halfway between two points makes neighbouring curves meet without a kink. With the
    // last points (4, 0) and (6, 2), the curve bends towards (4, 0) and stops at (5, 1), where the
    // next one begins.
    this.erase(control, middle(control, next));
  }

  end({ screen, pointerType }: PointerInput): void {
    // The ring is only useful for a mouse: after a touch there is no pointer.
    if (pointerType !== 'mouse') this.ring.visible = false;
    if (!this.isPointerDown) return;
    const last = this.host.toPicture(screen);
    this.points.push(last);
    if (this.points.length > 3) this.erase(this.points.at(-2)!, last);
    this.finish();
    if (this.isInPicture) this.host.onRecord();
  }

  private erase(controlPoint: Point, endPoint?: Point): void {
    const { picture, processController } = this.host;
    const stroke = { ...this.brush, beginPoint: this.lastPoint!, controlPoint, endPoint };
    const area = processController.erasing({ ...stroke, isCurveTo: !!endPoint });
    // Moves on even if nothing was erased, so that a stroke that enters the picture from outside
    // continues from the right place.
    if (endPoint) this.lastPoint = endPoint;
    if (area.width === 0 || area.height === 0 || picture.destroyed) return;
    // Lets end record a step just for strokes that changed some area of the picture.
    this.isInPicture = true;
    this.host.paint(area);
  }

  private finish(): void {
    this.points = [];
    this.lastPoint = undefined;
  }

  abort(): void {
    this.ring.visible = false;
    if (!this.isPointerDown) return;
    // Closes the stroke before reverting, so a second abort finds nothing open and doesn't revert
    // again.
    this.finish();
    this.host.revert();
  }

  cancel(): void {
    this.abort();
  }

  updateAttr({ size }: ImageToolAttributes): void {
    this.size = numberOf(size);
  }

  private showRing(screen: Point, isInView = true): void {
    const { ring, size, host } = this;
    // The ring is at least 1 wide, so it can still be seen at size 0.
    const radius = Math.max(1, size * host.toolScale) / 2;
    ring.visible = isInView;
    ring.position.copyFrom(screen);
    ring.clear();
    ring.circle(0, 0, radius + 1).stroke({ width: 1, color: RING.light });
    ring.circle(0, 0, radius).stroke({ width: 1, color: RING.dark });
  }

  unactived(): void {
    this.ring.visible = false;
  }

  destroy(): void {
    this.ring.destroy();
  }
}
