import { type Container, Rectangle } from 'pixi.js';
import { Display } from '../../displays/display';
import type { AnchorType } from '../../geometry/path-contours';
import type { Point } from '../../geometry/types';
import type { DisplayJSON } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';

interface SelectedPoint {
  /** The tag of the anchor or handle. */
  tag: string;
  anchorId: string;
  isHandle: boolean;
  position: Point;
  cpType: AnchorType;
}

/** A selected anchor or handle as hosts and plugins see it: a display that can be placed, though others draw it. */
export class AnchorPointGraphic extends Display {
  readonly anchorId: string;
  private readonly cpType: AnchorType;

  constructor({ tag, anchorId, isHandle, position, cpType }: SelectedPoint) {
    super({ eventMode: 'none', renderable: false });
    this.id = tag;
    this.name = tag;
    // Thousands may be selected: none needs a tag to be made for it.
    this.groupTag = tag;
    this.type = isHandle ? DisplayType.CONTROL_POINT : DisplayType.ANCHOR_POINT;
    this.anchorId = anchorId;
    this.cpType = cpType;
    this.boundsArea = new Rectangle(0, 0, 0, 0);
    this.position.copyFrom(position);
  }

  override toJSON(relativeContainer: Container): DisplayJSON & { cpType: AnchorType } {
    return Object.assign(super.toJSON(relativeContainer), { cpType: this.cpType });
  }
}
