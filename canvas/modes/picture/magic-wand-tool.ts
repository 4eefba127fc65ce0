import type { PointerInput } from '../../core/pointer-input';
import {
  type ImageProcessTool,
  type ImageToolAttributes,
  type ImageToolHost,
  numberOf,
} from './image-process-tool';

/** Makes an area of similar colour transparent when the user taps on it. */
export class MagicWandTool implements ImageProcessTool {
  readonly name = 'magicWand';
  readonly cursor = 'magicWand';
  /** How much a colour may differ from the tapped one. 0 switches the tool off. */
  aberration = 0;
  private isPointerDown = false;

  constructor(private readonly host: ImageToolHost) {}

  start(): void {
    this.isPointerDown = true;
  }

  update(): void {}

  end({ screen }: PointerInput): void {
    if (!this.isPointerDown) return;
    this.isPointerDown = false;
    const { aberration, host } = this;
    const point = host.toPicture(screen);
    const { width, height } = host.picture.surface;
    const isInside = point.x >= 0 && point.y >= 0 && point.x < width && point.y < height;
    if (aberration === 0 || !isInside) return;
    host.runAside((isWanted) => host.processController.magicSelect(point, aberration, isWanted));
  }

  abort(): void {
    this.isPointerDown = false;
  }

  updateAttr({ aberration }: ImageToolAttributes): void {
    this.aberration = numberOf(aberration);
  }
}
