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

/**
 * A selected anchor or handle in the form of a display, so that hosts and plugins can read and place it. The editor draws
 * it.
 */
export class AnchorPointGraphic extends Display {
  readonly anchorId: string;
  private readonly cpType: AnchorType;

  constructor({ tag, anchorId, isHandle, position, cpType }: SelectedPoint) {
    super({ eventMode: 'none', renderable: false });
    this.id = tag;
    this.name = tag;
    // Set here, as generating a tag for each of thousands of selected points would take time.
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
