/*
 * Draws the dot that a user drags to bend a text, or puts a component of the host in its place.
 * Dragging itself is left to the base class, which gets the cursor and the calls. The constructor
 * settles the look and a round hit area larger than it, and a double click on the component is
 * sent on as one on the handle.
 */
import { Circle, type DestroyOptions } from 'pixi.js';
import type { HandleAttributes, HandleStyle } from '../../core/canvas-transformer';
import { type DragCalls, DragHandle } from '../../view/controls/drag-handle';

export type TextCurveHandleStyle = Omit<HandleStyle, 'shapeAttrs'> & {
  hitAreaPadding?: number;
  shapeAttrs: HandleStyle['shapeAttrs'] & { textCurve?: HandleAttributes };
};

/** In pixels around the dot, so that a finger can hit it. */
const HIT_PADDING = 12;

/** The dot that bends a text. */
export class TextCurveHandle extends DragHandle {
  /** Shown instead of the dot. It belongs to the host, which also destroys it. */
  private readonly component: HandleAttributes['component'];

  constructor(
    readonly handleStyle: TextCurveHandleStyle,
    cursor: string,
    calls: DragCalls,
  ) {
    super('textCurveHandle', cursor, calls);
    const { shape, radius, color, outlineColor, outlineThickness, hitAreaPadding } = handleStyle;
    // Without a component to show, this stays undefined and the circle below is drawn instead.
    this.component = shape === 'component' ? handleStyle.shapeAttrs.textCurve?.component : undefined;
    if (this.component) {
      this.addChild(this.component).on('DOUBLE_CLICK', this.passOn, this);
      const { x, y, width, height } = this.getLocalBounds();
      // The farthest side as seen from the origin, as the hit circle is centred there. Bounds from
      // -10 to 20 across and -6 to 6 down give 20, and 32 with the default padding.
      const reach = Math.max(-x, -y, x + width, y + height);
      this.hitArea = new Circle(0, 0, reach + (hitAreaPadding ?? HIT_PADDING));
      return;
    }
    if (shape === 'square') this.rect(-radius / 2, -radius / 2, radius, radius);
    else this.circle(0, 0, radius);
    this.fill(color).stroke({ color: outlineColor, width: outlineThickness });
    this.hitArea = new Circle(0, 0, radius + (hitAreaPadding ?? HIT_PADDING));
  }

  private passOn(...args: unknown[]): void {
    this.emit('DOUBLE_CLICK' as never, ...(args as never[]));
  }

  override destroy(options?: DestroyOptions): void {
    // Has to come before the base class destroys the children, or `children: true` would take the
    // host's component along. The listener goes too, so that the component doesn't hold on to a
    // dead handle.
    if (this.component && !this.component.destroyed)
      this.removeChild(this.component).off('DOUBLE_CLICK', this.passOn, this);
    super.destroy(options);
  }
}
