import { PathData } from '../../geometry/path-data';
import type { Matrix, Rect } from '../../geometry/types';
import { DisplayType } from '../../vocab/display-types';
import { KGraphic } from '../k-graphic';
import type { BitmapDisplay } from './bitmap-display';

/** The fill and the stroke of a picture in the print view, along the outline of what one sees of it. */
export class BitmapOutline extends KGraphic {
  private outline = new PathData();

  constructor(private readonly bitmap: BitmapDisplay) {
    super();
    this.eventMode = 'none';
    // The picture's box is its own.
    this.measurable = false;
    this.init(undefined, { type: DisplayType.PATH });
  }

  show(outline: PathData): void {
    this.outline = outline;
    this.draw();
  }

  /** Takes the picture's paints. */
  follow(): void {
    this.displayStyle = this.bitmap.displayStyle;
    this.config = this.bitmap.config;
  }

  protected override buildPath(): PathData {
    return this.outline;
  }

  protected override parseShape(): boolean {
    return false;
  }

  protected override measure(bounds: Rect): Rect {
    return bounds;
  }

  /** Scaling the picture leaves its stroke as wide as it was. */
  override getRelativeTransform(): Matrix {
    this.bitmap.updateLocalTransform();
    return this.bitmap.localTransform;
  }
}
