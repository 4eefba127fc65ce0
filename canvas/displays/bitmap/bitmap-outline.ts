import { PathData } from '../../geometry/path-data';
import type { Matrix, Rect } from '../../geometry/types';
import { DisplayType } from '../../vocab/display-types';
import { KGraphic } from '../k-graphic';
import type { BitmapDisplay } from './bitmap-display';

/** The fill and stroke of a picture in the print view. They follow the outline of what is shown. */
export class BitmapOutline extends KGraphic {
  private outline = new PathData();

  constructor(private readonly bitmap: BitmapDisplay) {
    super();
    this.eventMode = 'none';
    // The outline must not change the picture's box.
    this.measurable = false;
    this.init(undefined, { type: DisplayType.PATH });
  }

  show(outline: PathData): void {
    this.outline = outline;
    this.draw();
  }

  /** Takes over the picture's colours and settings. */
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

  /** Keeps the stroke's width when the picture is scaled. */
  override getRelativeTransform(): Matrix {
    this.bitmap.updateLocalTransform();
    return this.bitmap.localTransform;
  }
}
