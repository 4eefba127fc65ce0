import { Container, type FederatedPointerEvent, Graphics } from 'pixi.js';
import type { Point, Rect, Size } from '../geometry/types';
import { iconToSprite } from './controls/control-icon';
import type { CanvasViewport } from './viewport';

export interface MarkerOptions extends Partial<Rect> {
  color?: number;
  alpha?: number;
  angle?: number;
  /** The distance from the pointer to the rectangle's corner. */
  offsetX?: number;
  offsetY?: number;
  /** Shows a cross at the position. */
  showStar?: boolean;
  icon?: { url: string; angle?: number } & Partial<Point & Size>;
  limitBounds?: { topLeft: Point; bottomRight: Point };
  gridInstance?: Container;
}

const STAR_ARM = 5;
const STAR_COLOR = 0xff0000;
const EVERYWHERE = { contains: () => true };

/** A marker that follows the pointer until the user has chosen a position on the machine's bed. */
export class CaptureMarker extends Container {
  private readonly marker = new Graphics({ eventMode: 'none' });
  private readonly limit = new Graphics();
  private masked: { container: Container; mask: unknown }[] = [];
  private offset: Point = { x: 0, y: 0 };
  private size: Size = { width: 0, height: 0 };
  private bounds: { topLeft: Point; bottomRight: Point } = {
    topLeft: { x: 0, y: 0 },
    bottomRight: { x: 0, y: 0 },
  };
  /** The finger that moves the marker. */
  private finger: number | undefined;
  private picking: object | undefined;

  constructor(private readonly view: CanvasViewport) {
    super({ label: 'captureMarker', visible: false, hitArea: EVERYWHERE });
    this.addChild(this.marker);
    this.on('pointerdown', this.press, this);
    this.on('globalpointermove', this.follow, this);
    this.on('pointerup', this.letGo, this);
    this.on('pointerupoutside', this.letGo, this);
    this.on('pointercancel', this.letGo, this);
  }

  /** Returns a function that ends the choice. If it is called with true, the marker's present position is taken. */
  start(options: MarkerOptions = {}): (isConfirmed?: boolean) => void {
    this.stop();
    const { x, y, offsetX = 0, offsetY = 0, width = 100, height = 100, limitBounds } = options;
    this.offset = { x: offsetX, y: offsetY };
    this.size = { width, height };
    this.bounds = limitBounds ?? {
      topLeft: { x: 0, y: 0 },
      bottomRight: { x: this.view.worldWidth, y: this.view.worldHeight },
    };
    this.draw(options);
    if (x || y) this.marker.position.set(x ?? 0, y ?? 0);
    this.maskWorld(options.gridInstance);
    this.eventMode = 'static';
    this.visible = true;
    const picking = {};
    this.picking = picking;
    return (isConfirmed = false) => {
      // Another choice may have been started meanwhile.
      if (this.picking !== picking) return;
      this.stop();
      // Called last, as a listener may start the next choice at once.
      if (isConfirmed) this.confirm();
    };
  }

  private draw({ color = 0x0000ff, alpha = 1, angle = 0, showStar = true, icon }: MarkerOptions): void {
    const { marker, offset, size } = this;
    marker.clear().rect(0, 0, size.width, size.height).fill({ color, alpha });
    if (showStar) {
      const { x, y } = { x: -offset.x, y: -offset.y };
      marker
        .moveTo(x - STAR_ARM, y)
        .lineTo(x + STAR_ARM, y)
        .moveTo(x, y - STAR_ARM)
        .lineTo(x, y + STAR_ARM)
        .stroke({ width: 1, color: STAR_COLOR });
    }
    if (icon) {
      const sprite = iconToSprite(icon.url, { width: icon.width, height: icon.height });
      sprite.position.set(icon.x ?? 0, icon.y ?? 0);
      sprite.angle = icon.angle ?? 0;
      marker.addChild(sprite);
    }
    marker.angle = angle;
  }

  /** Shows the grid and the backgrounds only where the marker can be placed. */
  private maskWorld(grid: Container | undefined): void {
    const { topLeft, bottomRight } = this.bounds;
    this.limit
      .clear()
      .rect(topLeft.x, topLeft.y, bottomRight.x - topLeft.x, bottomRight.y - topLeft.y)
      .fill(0);
    this.addChild(this.limit);
    const axisMask = this.view.getChildByLabel('AXIS_MASK');
    for (const container of [grid, this.view.bgLayer, axisMask]) {
      if (!container) continue;
      this.masked.push({ container, mask: container.mask });
      container.mask = this.limit;
    }
  }

  private unmaskWorld(): void {
    for (const { container, mask } of this.masked) {
      if (!container.destroyed) container.mask = mask as Container | null;
    }
    this.masked = [];
    this.limit.removeFromParent();
  }

  private press(event: FederatedPointerEvent): void {
    event.stopPropagation();
    if (event.pointerType === 'touch') {
      this.finger = event.pointerId;
      this.moveTo(event.global);
      return;
    }
    if (event.button !== 0 || event.buttons !== 1 || event.pointerType === 'pen') return;
    // The marker stays at its place until it is closed.
    this.eventMode = 'none';
    this.confirm();
  }

  private follow({ pointerType, pointerId, global }: FederatedPointerEvent): void {
    if (pointerType !== 'touch' || pointerId === this.finger) this.moveTo(global);
  }

  private letGo(): void {
    this.finger = undefined;
  }

  private moveTo(screen: Point): void {
    const { x, y } = this.view.toWorld(screen);
    const { topLeft, bottomRight } = this.bounds;
    const wanted = { x: x + this.offset.x, y: y + this.offset.y };
    const place = {
      x: Math.max(topLeft.x, Math.min(bottomRight.x - this.size.width, wanted.x)),
      y: Math.max(topLeft.y, Math.min(bottomRight.y - this.size.height, wanted.y)),
    };
    this.marker.position.copyFrom(place);
    // At an edge the pointer may be elsewhere, so only the marker is shown.
    this.cursor = place.x === wanted.x && place.y === wanted.y ? 'default' : 'none';
  }

  private confirm(): void {
    const { x, y } = this.marker;
    this.view.emit('GET_POSITION', { x, y });
  }

  private stop(): void {
    this.unmaskWorld();
    this.finger = undefined;
    this.picking = undefined;
    this.visible = false;
    this.eventMode = 'none';
    this.marker.clear();
    for (const child of this.marker.removeChildren()) child.destroy({ children: true });
  }
}
