/*
 * Draws the head's position as a cross that keeps its size on the screen while the design is moved
 * or zoomed. The last point is stored in design units, and each change of the view calculates the
 * screen position from it again. The icons exist only after `initStageDisplay`, but a point set
 * earlier is kept and used there. They stay hidden until `switchIcon` is called.
 */
import type { CanvasView } from '@/canvas/core/canvas-context';
import type { CanvasPlugin, PluginDisplayFactory } from '@/canvas/core/canvas-plugin';
import type { ChannelEvents } from '@/canvas/core/channels';
import { EventEmitter } from '@/common/events';

export interface Point {
  x: number;
  y: number;
}

/** The type of what the canvas draws, as the extension has no graphics library of its own. */
type PluginDisplay = NonNullable<ReturnType<PluginDisplayFactory>>;

const CROSS = 'M12.5 0H17.5V12.5H30V17.5H17.5V30H12.5V17.5H0V12.5H12.5Z';
/**
 * Width and height of the box in which the path above is drawn. The icon is scaled by 20 / 30, so
 * both must change together.
 */
const CROSS_SIZE = 30;
/** The size on the screen, at any zoom. */
const SHOWN_SIZE = 20;
const CRIMSON = 14423100;
const BLUE = 48894;

/** Marks where the red cross of the laser head stands, and lets displays snap to it. */
export class RedCrossPlugin extends EventEmitter<ChannelEvents> implements CanvasPlugin {
  readonly type = 'device-canvas-plugin';
  viewport?: CanvasView;
  createDisplayFn?: PluginDisplayFactory;
  container?: PluginDisplay;
  crossIcon?: PluginDisplay;
  /** The point that guide lines treat like an element. */
  crossIconCenterPoint?: PluginDisplay;
  laserIcon?: PluginDisplay;
  crossIconOffset: Point = { x: 0, y: 0 };

  constructor(readonly name: string) {
    super();
  }

  init(viewport: CanvasView): void {
    this.viewport = viewport;
  }

  initStageDisplay(create: PluginDisplayFactory): PluginDisplay | undefined {
    this.createDisplayFn = create;
    const circle = (size: number) =>
      create('CIRCLE', { width: size, height: size, isFill: true, fillColor: BLUE, lineColor: BLUE });
    this.laserIcon = circle(10);
    this.crossIconCenterPoint = circle(0.1);
    this.crossIcon = create('PATH', { dPath: CROSS, isFill: true, fillColor: CRIMSON, lineColor: CRIMSON });
    this.crossIcon?.scale.set(SHOWN_SIZE / CROSS_SIZE);
    this.container = create('CONTAINER');
    // Moves each part's origin to its middle. Otherwise the cross would hang with its upper left
    // corner at the point, instead of being centred on it.
    for (const part of this.parts) {
      const { x, y, width, height } = part.getLocalBounds();
      part.pivot.set(x + width / 2, y + height / 2);
      this.container?.addChild(part);
    }
    this.updateIcon(this.crossIconOffset);
    for (const part of this.parts) part.visible = false;
    // Sent after the parts are made, as the list of targets would be empty before.
    this.tellGuideLines('ADD_EXTRA_COMPARE_TARGET');
    return this.container;
  }

  private get parts(): PluginDisplay[] {
    return [this.laserIcon, this.crossIconCenterPoint, this.crossIcon].filter((part) => part !== undefined);
  }

  private tellGuideLines(eventName: string): void {
    this.emit('MESSAGE_TO_PLUGIN', { eventName, data: this.getRedCrossDisplay() });
  }

  getRedCrossDisplay(): PluginDisplay[] {
    return this.crossIconCenterPoint ? [this.crossIconCenterPoint] : [];
  }

  onViewportMove(): void {
    this.updateIcon(this.crossIconOffset);
  }
  onViewportScale(): void {
    this.onViewportMove();
  }

  updateCrossIconOffset(point: Point): void {
    this.crossIconOffset = point;
  }

  /** The point is in millimetres of the design. */
  updateIcon(point: Point): void {
    this.updateCrossIconOffset(point);
    // Before `init` there is no view, so the point is used unchanged.
    const { scale = { x: 1, y: 1 }, position = { x: 0, y: 0 } } = this.viewport ?? {};
    const [x, y] = [scale.x * point.x, scale.y * point.y];
    for (const part of [this.crossIcon, this.crossIconCenterPoint]) {
      // At scale 2 with the view at (10, 10), the point (30, 20) lands at (70, 50).
      part?.position.set(position.x + x, position.y + y);
    }
    this.laserIcon?.position.set(x, y);
  }

  switchIcon(): void {
    for (const part of this.parts) part.visible = part !== this.laserIcon;
  }

  destroy(): void {
    // Told while the centre point still exists, so that guide lines let go of it before it is
    // destroyed with its container.
    this.tellGuideLines('REMOVE_EXTRA_COMPARE_TARGET');
    this.container?.destroy({ children: true });
    this.container = undefined;
  }
}
