import {
  Container,
  type DestroyOptions,
  type FederatedPointerEvent,
  Graphics,
  GraphicsContext,
  Sprite,
  Texture,
} from 'pixi.js';
import type { CanvasView } from '../../core/canvas-context';
import { type HandleName, type HandleStyle, RESIZE_HANDLES } from '../../core/canvas-transformer';
import type { Display } from '../../displays/display';
import { calculateOrientedBounds } from '../../displays/display-bounds';
import type { OrientedBounds } from '../../geometry/oriented-bounds';
import { rotatePoint } from '../../geometry/points';
import type { HandlePlace } from './handles';

interface BoxPicture {
  /** In screen coordinates. */
  box: OrientedBounds;
  hasOutline: boolean;
  hasMembers: boolean;
  hasRotatorLine: boolean;
  line: { thickness: number; color: number };
  places: readonly HandlePlace[];
  style: HandleStyle;
  /** The state that the host's components show. */
  state: { lockRatio: boolean };
  view: CanvasView;
}

/** With more displays, their single boxes would hide the design. */
const MOST_MEMBERS = 200;

/** The length of a bar along an edge, divided by its width. */
const BAR = 1.8;

/**
 * Draws the selection's box, its handles and the outlines of its displays. Everything is drawn once and then only placed,
 * relative to the middle of the box. So only one matrix changes when the view moves.
 */
export class BoxGraphics extends Container {
  /** The edges, and the line to the rotation handle. */
  private readonly lines = { top: line(), right: line(), bottom: line(), left: line(), way: line() };
  /**
   * The outlines of the single displays. They are drawn in the world with lines of one pixel, so they follow the view
   * without being redrawn.
   */
  private readonly members = new Graphics({ eventMode: 'none' });
  private readonly handles = new Map<HandleName, Container>();
  /** The handles that aren't components of the host. */
  private readonly drawn = new Set<Container>();
  private style: HandleStyle | undefined;
  private displays: readonly Display[] = [];
  private areMembersOutdated = false;

  constructor() {
    super({ eventMode: 'passive', isRenderGroup: true });
    this.addChild(this.members, ...Object.values(this.lines));
  }

  /** Also has to be called if the displays are the same, but have changed. */
  setMembers(displays: readonly Display[]): void {
    this.displays = displays.length > 1 && displays.length <= MOST_MEMBERS ? displays : [];
    this.areMembersOutdated = true;
  }

  draw(picture: BoxPicture): void {
    this.position.copyFrom(picture.box.center);
    this.rotation = picture.box.rotation;
    this.placeLines(picture);
    this.placeHandles(picture);
    this.drawMembers(picture);
  }

  private placeLines({ box, hasOutline, hasRotatorLine, line, places }: BoxPicture): void {
    const { width, height } = box.innerBounds;
    const rotator = hasRotatorLine ? places.find(({ name }) => name === 'rotator') : undefined;
    const { thickness } = line;
    const { top, right, bottom, left, way } = this.lines;
    // Longer by half the line's width at both ends, to fill the corners.
    placeLine(top, hasOutline, line, 0, -height / 2, width + thickness, thickness);
    placeLine(bottom, hasOutline, line, 0, height / 2, width + thickness, thickness);
    placeLine(left, hasOutline, line, -width / 2, 0, thickness, height + thickness);
    placeLine(right, hasOutline, line, width / 2, 0, thickness, height + thickness);
    const length = rotator?.y ?? 0;
    placeLine(way, !!rotator, line, 0, length / 2, thickness, Math.abs(length));
  }

  private drawMembers({ box, hasMembers, line, view }: BoxPicture): void {
    this.members.visible = hasMembers && this.displays.length > 0;
    if (!this.members.visible) return;
    const { x, y } = box.center;
    this.members.position.copyFrom(rotatePoint({ x: view.x - x, y: view.y - y }, -box.rotation));
    this.members.rotation = -box.rotation;
    this.members.scale.copyFrom(view.scale);
    if (!this.areMembersOutdated) return;
    this.areMembersOutdated = false;
    this.members.clear();
    for (const display of this.displays) {
      if (display.destroyed) continue;
      this.members.poly(calculateOrientedBounds(display).hull.map((corner) => view.toWorld(corner)));
    }
    this.members.stroke({ color: line.color, pixelLine: true, alpha: 0.5 });
  }

  private placeHandles({ places, style, state }: BoxPicture): void {
    if (this.style !== style) this.dropHandles();
    this.style = style;
    // Only switches the visibility. Removing a handle for a moment would make the scene graph sort everything again.
    this.handles.forEach((handle, name) => {
      handle.visible = places.some((place) => place.name === name);
    });
    for (const { name, x, y } of places) {
      const handle = this.handles.get(name) ?? this.addHandle(name, style);
      handle.position.set(x, y);
      const own = style.shapeAttrs[name];
      if (own?.component && own.bindAttrKey) own.component.isActive = state[own.bindAttrKey];
    }
  }

  private addHandle(name: HandleName, style: HandleStyle): Container {
    const { component, stopEvent } = style.shapeAttrs[name] ?? {};
    const isShown = style.shape === 'component' || (style.shape === 'tooth' && name === 'rotator');
    let handle: Container;
    if (component && isShown) {
      handle = component;
      if (stopEvent) component.on('pointerdown', stop);
    } else {
      handle = new Graphics({ context: drawHandle(name, style), eventMode: 'none' });
      this.drawn.add(handle);
    }
    this.handles.set(name, handle);
    return this.addChild(handle);
  }

  private dropHandles(): void {
    for (const handle of this.handles.values()) {
      if (handle.destroyed) continue;
      if (this.drawn.has(handle)) handle.destroy({ context: true });
      else this.removeChild(handle).off('pointerdown', stop);
    }
    this.handles.clear();
    this.drawn.clear();
  }

  override destroy(options?: DestroyOptions): void {
    this.dropHandles();
    super.destroy(options);
  }
}

const line = () => new Sprite({ texture: Texture.WHITE, anchor: 0.5, eventMode: 'none' });

function placeLine(
  sprite: Sprite,
  isVisible: boolean,
  { color }: BoxPicture['line'],
  x: number,
  y: number,
  width: number,
  height: number,
): void {
  sprite.visible = isVisible;
  sprite.position.set(x, y);
  sprite.scale.set(width, height);
  sprite.tint = color;
}

const stop = (event: FederatedPointerEvent) => event.stopPropagation();

function drawHandle(name: HandleName, style: HandleStyle): GraphicsContext {
  const { radius, shape, color, outlineColor, outlineThickness } = style;
  const context = new GraphicsContext();
  if (shape === 'component') return context;
  const isBar = shape === 'tooth' && name !== 'rotator';
  const { x, y } = name === 'rotator' ? { x: 0, y: 0 } : RESIZE_HANDLES[name];
  const width = isBar && x === 0 ? BAR * radius : radius;
  const height = isBar && y === 0 ? BAR * radius : radius;
  if (shape === 'circle') context.circle(0, 0, radius);
  else if (shape === 'tooth' && name === 'rotator') context.circle(0, 0, radius / Math.SQRT2);
  else context.rect(-width / 2, -height / 2, width, height);
  return context.fill(color).stroke({ color: outlineColor, width: outlineThickness });
}
