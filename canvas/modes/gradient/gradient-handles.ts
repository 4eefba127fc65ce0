import { Circle } from 'pixi.js';
import { colorToNumber } from '../../paint/color-number';
import { type DragCalls, DragHandle } from '../../view/controls/drag-handle';

export const GradientEndpointType = { Begin: 'Begin', End: 'End', Ry: 'Ry' } as const;
export type GradientEndpointType = keyof typeof GradientEndpointType;

const STOP_RADIUS = 10;
const END_RADIUS = 5;
/** In pixels from the handle's middle. A press within this distance hits the handle. */
const REACH = 16;
const OUTLINE = { color: 0x282828, width: 1 };
const SELECTED = { color: 0x00b45a, width: 3 };

/** A colour of the gradient, at its place along the line. */
export class ColorStopHandle extends DragHandle {
  selected = false;
  color = 0;

  constructor(
    color: string | number | undefined,
    public ratio: number,
    calls: DragCalls,
  ) {
    super('ColorStopHandle', 'pointer', calls);
    this.hitArea = new Circle(0, 0, REACH);
    this.updateColor(color);
  }

  updateColor(color: string | number | undefined): void {
    this.color = colorToNumber(color);
    this.draw();
  }

  select(isSelected: boolean): void {
    this.selected = isSelected;
    this.draw();
  }

  private draw(): void {
    // The white rim keeps the handle visible on the gradient.
    this.clear()
      .circle(0, 0, STOP_RADIUS)
      .fill(this.color)
      .stroke(this.selected ? SELECTED : OUTLINE);
    this.circle(0, 0, STOP_RADIUS - 1.5).stroke({ color: 0xffffff, width: 1.5 });
  }
}

/** An end of the line, or the end of a radial gradient's second radius. */
export class GradientEndpointHandle extends DragHandle {
  constructor(
    readonly endpointType: GradientEndpointType,
    calls: DragCalls,
  ) {
    super('GradientEndpointHandle', 'move', calls);
    this.hitArea = new Circle(0, 0, REACH);
    this.circle(0, 0, END_RADIUS).fill(0xffffff).stroke(OUTLINE);
  }
}
