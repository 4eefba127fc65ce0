/*
 * Keeps an editable gradient as two pieces of state: its ends, as shares of the first display's
 * box, and its colours, held both as handles and in the caller's array under the same index.
 * Pulling a handle or calling a method from a panel changes this state, redraws, and then calls
 * `updateAttachedObj`, through which the owner paints. `showEnds` and `setStops` only redraw, so
 * an owner can load a gradient that a display already has without painting it again.
 */
import { Container, Graphics } from 'pixi.js';
import type { CanvasView } from '../../core/canvas-context';
import { type KGraphic, withoutZeroSide } from '../../displays/k-graphic';
import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import { lerpPoint, type Pair, pointAngle, rotatePoint } from '../../geometry/points';
import type { Point, Rect } from '../../geometry/types';
import {
  type GradientData,
  type GradientEnds,
  gradientData,
  initialEnds,
  moveEnd,
  pointInBox,
  projectRatioOnSegment,
  shareOfBox,
} from '../../paint/gradient-placement';
import { screenMatrix } from '../../view/screen-matrix';
import { GradientType } from '../../vocab/display-types';
import { ColorStopHandle, GradientEndpointHandle, GradientEndpointType } from './gradient-handles';

/** Belongs to the caller and is changed in place. */
export interface ColorStop {
  color?: string | number;
  /** The place along the line, from 0 to 1. */
  ratio: number;
  /**
   * Not visible on the handle, which gets only the colour and the ratio.
   */
  alpha?: number;
}

const STEP = Math.PI / 4;
/**
 * In pixels. The handles lie this far beyond the ends of the line, as the first and the last colour lie on the ends
 * themselves.
 */
const OFFSET = 24;

/**
 * The key in `ends` that each endpoint handle moves, so that one factory serves all three handles.
 */
const END_NAMES = { Begin: 'begin', End: 'end', Ry: 'ry' } as const;

const toPair = ({ x, y }: Point): Pair => [x, y];

/**
 * The line of a gradient with its colours, shown over the display. It lies on the stage and is measured in pixels. Its ends
 * are stored relative to the display's box, so that they follow every change of the display.
 */
export class GradientEditor extends Container {
  gradientType: GradientType = GradientType.LINEAR;
  colorScales: ColorStopHandle[] = [];
  /**
   * Created before `ends` has its value. This works because the callbacks read `ends` only once a
   * handle is pressed.
   */
  readonly beginPoint = this.createEndpoint(GradientEndpointType.Begin);
  readonly endPoint = this.createEndpoint(GradientEndpointType.End);
  radialRyEndpoint: GradientEndpointHandle | undefined;
  /**
   * `ry` is present only for a radial gradient, and its presence decides the type.
   */
  ends: GradientEnds = initialEnds(GradientType.LINEAR);
  /** Set by the owner of the editor. */
  onPress: () => void = () => {};
  onRelease: (isCancelled: boolean) => void = () => {};
  private readonly line = new Graphics({ eventMode: 'none' });
  /**
   * The positions at the last drawing, as JSON, so that `draw` can skip an unchanged line.
   */
  private drawn = '';

  constructor(
    readonly attachedDisplayArr: KGraphic[],
    public configArr: ColorStop[],
    readonly isStroke: boolean,
    readonly viewport: CanvasView,
  ) {
    super({ label: 'GradientEditor', zIndex: 2 });
    // The way back from a display to its editor, for example to call `updateEndPoints`.
    for (const display of attachedDisplayArr) display.scaleLine = this;
    this.addChild(this.line, this.beginPoint, this.endPoint);
    this.setStops(configArr);
    // Runs with every rendered frame, so zooming, panning and moving the display need no events of
    // their own to be followed.
    this.onRender = () => this.draw();
    this.draw();
    // An owner that assigns its own `updateAttachedObj` to the instance can do so only later, so
    // this call doesn't reach it.
    this.updateAttachedObj();
  }

  get attachedDisplay(): KGraphic {
    // The first display sets the geometry for all the others, so the array must not be empty.
    return this.attachedDisplayArr[0]!;
  }

  /** Replaced by hosts that paint the gradient themselves. */
  updateAttachedObj(): void {}

  replaceAttachedDisplay(newDisplay: KGraphic, oldDisplay: KGraphic): void {
    // Changes the shared array in place, so its other holders see the new display too. An unknown
    // `oldDisplay` changes nothing.
    const at = this.attachedDisplayArr.indexOf(oldDisplay);
    if (at >= 0) this.attachedDisplayArr[at] = newDisplay;
  }

  // Positions.

  private get box(): Rect {
    return withoutZeroSide(this.attachedDisplay.getLocalBounds().rectangle);
  }

  private toScreen(share: Point): Point {
    // From a share of the box to the display's own coordinates, then to the screen. In a box of
    // 100 by 50 at the origin, the share (1, 0.5) is the local point (100, 25).
    const matrix = screenMatrix(this.attachedDisplay, this.viewport);
    return applyMatrix(matrix, pointInBox(share, this.box));
  }

  private toShare(screen: Point): Point {
    const matrix = screenMatrix(this.attachedDisplay, this.viewport);
    return shareOfBox(applyMatrix(invertMatrix(matrix), screen), this.box);
  }

  get globalBeginPos(): Pair {
    return toPair(this.toScreen(this.ends.begin));
  }

  get globalEndPos(): Pair {
    return toPair(this.toScreen(this.ends.end));
  }

  get globalRyPos(): Pair | undefined {
    return this.ends.ry && toPair(this.toScreen(this.ends.ry));
  }

  getDistanceInfo(): Pair {
    const [beginX, beginY] = this.globalBeginPos;
    const [endX, endY] = this.globalEndPos;
    return [endX - beginX, endY - beginY];
  }

  getPositionByRatio(ratio: number): Pair {
    return toPair(lerpPoint(this.toScreen(this.ends.begin), this.toScreen(this.ends.end), ratio));
  }

  getProjectionPositionRatio({ global }: { global: Point }): number {
    return projectRatioOnSegment(global, this.toScreen(this.ends.begin), this.toScreen(this.ends.end));
  }

  // The line.

  draw(): void {
    // The editor can still be rendered after its display is gone, and then there are no bounds to
    // measure.
    if (this.attachedDisplay.destroyed) return;
    const begin = this.toScreen(this.ends.begin);
    const end = this.toScreen(this.ends.end);
    const ry = this.ends.ry && this.toScreen(this.ends.ry);
    const key = JSON.stringify([begin, end, ry]);
    // Must come before the comparison: the key holds no ratios, so a colour moved along an
    // unchanged line would otherwise stay where it was.
    for (const stop of this.colorScales) stop.position.copyFrom(lerpPoint(begin, end, stop.ratio));
    if (key === this.drawn) return;
    this.drawn = key;
    // With the ends at (100, 125) and (200, 125) the angle is 0, so the handles lie at x = 76 and
    // x = 224.
    const outwards = rotatePoint({ x: OFFSET, y: 0 }, pointAngle(begin, end));
    this.beginPoint.position.set(begin.x - outwards.x, begin.y - outwards.y);
    this.endPoint.position.set(end.x + outwards.x, end.y + outwards.y);
    this.line.clear().moveTo(this.beginPoint.x, this.beginPoint.y).lineTo(this.endPoint.x, this.endPoint.y);
    if (ry) {
      this.radialRyEndpoint?.position.copyFrom(ry);
      this.line.moveTo(begin.x, begin.y).lineTo(ry.x, ry.y);
    }
    this.line.stroke({ color: 0x282828, pixelLine: true });
  }

  private createEndpoint(type: GradientEndpointType): GradientEndpointHandle {
    const name = END_NAMES[type];
    // The drag is measured from the press, not added up move by move. The end shifts as far as the
    // pointer does and doesn't jump to it, although its handle lies `OFFSET` away.
    let press: Point = { x: 0, y: 0 };
    let start: Point = { x: 0, y: 0 };
    return new GradientEndpointHandle(type, {
      onPress: (point) => {
        press = point;
        start = this.toScreen(this.ends[name]!);
        this.onPress();
      },
      onDrag: ({ x, y }) => {
        // For an end at (200, 125) pressed at (224, 125), a pointer at (174, 100) gives (150,
        // 100).
        const to = this.toShare({ x: start.x + x - press.x, y: start.y + y - press.y });
        this.place(moveEnd(this.ends, name, to, this.box));
      },
      onRelease: (isCancelled) => this.onRelease(isCancelled),
    });
  }

  /** Sets the ends and the matching type of gradient. */
  place(ends: GradientEnds): void {
    this.showEnds(ends);
    this.updateAttachedObj();
  }

  showEnds(ends: GradientEnds): void {
    this.ends = ends;
    this.gradientType = ends.ry ? GradientType.RADIAL : GradientType.LINEAR;
    // The handle has to exist before `draw`, which positions it only when the key has changed.
    if (ends.ry) this.addRadialRyEndpoint();
    else this.removeRadialRyEndpoint();
    this.draw();
  }

  addRadialRyEndpoint(): void {
    // An existing handle is kept, as this also runs during a drag of that very handle.
    this.radialRyEndpoint ??= this.addChild(this.createEndpoint(GradientEndpointType.Ry));
  }

  removeRadialRyEndpoint(): void {
    this.radialRyEndpoint?.destroy();
    this.radialRyEndpoint = undefined;
  }

  updateGradientType(type: GradientType): void {
    // Starts from the default ends of the type, so the present placement is lost. The colours
    // stay.
    this.place(initialEnds(type));
  }

  /** Turns the gradient by an eighth of a turn, about the middle of the line or of the circles. */
  rotateColorScale(): void {
    const { begin, end, ry } = this.ends;
    // Turned in pixels, since a turn in shares would distort the line in a box that isn't square.
    const pivot = this.toScreen(ry ? begin : lerpPoint(begin, end, 0.5));
    const turn = (share: Point) => this.toShare(rotatePoint(this.toScreen(share), STEP, pivot));
    this.place({ begin: turn(begin), end: turn(end), ry: ry && turn(ry) });
  }

  // The colours.

  setStops(stops: ColorStop[]): void {
    // The new handles start unselected, so a caller that wants to keep the selection has to
    // restore it afterwards.
    for (const handle of this.colorScales) handle.destroy();
    this.configArr = stops;
    this.colorScales = stops.map(({ color, ratio }) => this.createStop(color, ratio));
    this.draw();
  }

  private createStop(color: ColorStop['color'], ratio: number): ColorStopHandle {
    const handle: ColorStopHandle = new ColorStopHandle(color, ratio, {
      onPress: () => {
        // The index is looked up at each event, because adding or removing colours shifts it.
        this.selectStop(this.getColorScaleIndex(handle));
        this.onPress();
      },
      onDrag: (global) =>
        this.updateColorScaleRatio(
          this.getColorScaleIndex(handle),
          this.getProjectionPositionRatio({ global }),
        ),
      onRelease: (isCancelled) => this.onRelease(isCancelled),
    });
    return this.addChild(handle);
  }

  getColorScaleIndex(handle: ColorStopHandle): number {
    return this.colorScales.indexOf(handle);
  }

  /** The index of the colour that a panel shows, or -1. */
  get selectedStop(): number {
    return this.colorScales.findIndex(({ selected }) => selected);
  }

  selectStop(index: number): void {
    this.colorScales.forEach((handle, at) => {
      // Redraws only the handles whose state changes. An index of -1 deselects them all.
      if (handle.selected !== (at === index)) handle.select(at === index);
    });
  }

  updateColorScaleRatio(index: number, ratio: number): void {
    const handle = this.colorScales[index];
    // Written as a negated range so that NaN is refused too. A refused ratio leaves the colour at
    // its last place.
    if (!handle || !(ratio >= 0 && ratio <= 1)) return;
    handle.ratio = ratio;
    // The colours aren't sorted by ratio, so a colour pulled past its neighbour keeps its index.
    this.configArr[index]!.ratio = ratio;
    this.draw();
    this.updateAttachedObj();
  }

  updateColorScaleColor(index: number, color: string | number, alpha = 1): void {
    const handle = this.colorScales[index];
    if (!handle) return;
    handle.updateColor(color);
    // Leaving out `alpha` makes the colour opaque again.
    Object.assign(this.configArr[index]!, { color, alpha });
    this.updateAttachedObj();
  }

  addColorScale(index: number, color: string | number, ratio: number, alpha = 1): void {
    // Both arrays get the colour at the same index, as the other methods pair them by it.
    this.colorScales.splice(index, 0, this.createStop(color, ratio));
    this.configArr.splice(index, 0, { color, ratio, alpha });
    this.draw();
    this.updateAttachedObj();
  }

  removeColorScale(index: number): void {
    const [handle] = this.colorScales.splice(index, 1);
    if (!handle) return;
    handle.destroy();
    // The remaining handles keep their places, so nothing has to be drawn.
    this.configArr.splice(index, 1);
    this.updateAttachedObj();
  }

  reverseColorScale(): void {
    this.colorScales.forEach((handle, at) => {
      // A ratio of 0.25 becomes 0.75. The ends and the order in the arrays stay, so ascending
      // ratios become descending, and a second call restores them.
      handle.ratio = 1 - handle.ratio;
      this.configArr[at]!.ratio = handle.ratio;
    });
    this.draw();
    this.updateAttachedObj();
  }

  /** The gradient in the display's own coordinates, for painting. */
  constructGradientData(display: KGraphic): GradientData {
    // The ends go through the screen into this display's coordinates, so that several displays
    // with different transforms share one line.
    const toDisplay = invertMatrix(screenMatrix(display, this.viewport));
    const local = (share: Point) => applyMatrix(toDisplay, this.toScreen(share));
    const { begin, end, ry } = this.ends;
    return gradientData(local(begin), local(end), ry && local(ry));
  }

  /**
   * Called by displays that have converted their scale to a size. The ends need no change, as they are relative to the box.
   */
  updateEndPoints(_rotation: number): void {
    // A display may still refer to an editor that has been destroyed.
    if (this.destroyed) return;
    this.draw();
    this.updateAttachedObj();
  }

  /** Cancels a drag. */
  cancel(): void {
    for (const handle of [...this.colorScales, this.beginPoint, this.endPoint]) handle.cancel();
    this.radialRyEndpoint?.cancel();
  }

  /** Removes the line, so that it can't be dragged any more. */
  quit(): void {
    this.cancel();
    this.removeFromParent();
  }
}
