import { Container, type Sprite } from 'pixi.js';
import { applyDisplayJSON } from '../../core/apply-display';
import type { CanvasContext } from '../../core/canvas-context';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { Outlined } from '../../displays/bitmap/bitmap-mask';
import type { Display } from '../../displays/display';
import { createDisplayFn } from '../../displays/factory';
import { matrixIn, setTransformFromMatrix } from '../../displays/transforms';
import { matrixOf, scaling } from '../../geometry/matrix';
import { ViewType } from '../../vocab/display-types';

const FADED = 0.3;
const FRAME = { fillColor: 0xffffff, lineColor: 33143 } as const;

/**
 * The preview while picture and mask are being moved: the whole picture is faint and framed, the visible part has full
 * strength, and the mask is an outline. It isn't part of the design.
 */
export class MaskPreview {
  private readonly below = new Container({
    label: 'bitmapMaskBelow',
    eventMode: 'none',
    interactiveChildren: false,
  });
  private readonly above = new Container({
    label: 'bitmapMaskAbove',
    eventMode: 'none',
    interactiveChildren: false,
  });
  private readonly shadow: Sprite;
  private readonly frame: Display;
  private readonly frameFill: Display;
  private readonly stencil: Display | undefined;
  private readonly outline: Display | undefined;

  constructor(
    private readonly context: CanvasContext,
    private readonly bitmap: BitmapDisplay,
    private readonly mask: Outlined,
  ) {
    const { view } = context;
    const { width, height } = bitmap.getLocalBounds();
    const box = { width, height, viewType: ViewType.LASER, ...FRAME };
    this.frameFill = createDisplayFn('RECT', { ...box, isFill: true })!;
    this.frame = createDisplayFn('RECT', { ...box, isFill: false })!;
    this.shadow = bitmap.cloneWithoutCompress(bitmap, { withMask: false });
    this.stencil = this.copyMask(true);
    this.outline = this.copyMask(false);
    this.below.addChild(this.frameFill, this.shadow);
    this.above.addChild(this.frame);
    if (this.stencil) {
      this.below.addChild(this.stencil);
      this.shadow.mask = this.stencil;
    }
    if (this.outline) this.above.addChild(this.outline);
    const at = view.getChildIndex(view.tempLayer);
    view.addChildAt(this.below, at);
    view.addChildAt(this.above, at + 2);
    bitmap.alpha = FADED;
    // The mask's fill would cover the picture. It isn't hidden by `visible`, as undo would record that.
    mask.renderable = false;
    this.follow();
  }

  private maskRecord(isFill: boolean) {
    const [record] = this.context.history.snapshot([this.mask], { texture: false }).curAttributes.values();
    const { id: _id, ...look } = record!;
    return { ...look, isFill, enableFill: true, visible: true, viewType: ViewType.LASER };
  }

  private copyMask(isFill: boolean): Display | undefined {
    return createDisplayFn(this.mask.type, this.maskRecord(isFill));
  }

  /** Called when the picture or the mask has moved or changed. */
  follow(): void {
    const { bitmap, mask, shadow, context } = this;
    if (bitmap.destroyed || mask.destroyed) return;
    const place = matrixIn(bitmap, context.view);
    const { x, y } = bitmap.resourceScale;
    setTransformFromMatrix(shadow, matrixOf(scaling(1 / x, 1 / y), place));
    for (const frame of [this.frame, this.frameFill]) setTransformFromMatrix(frame, place);
    if (this.stencil) applyDisplayJSON(this.stencil, this.maskRecord(true), context.view);
    if (this.outline) applyDisplayJSON(this.outline, this.maskRecord(false), context.view);
  }

  destroy(): void {
    const { bitmap, mask, shadow } = this;
    if (!bitmap.destroyed) bitmap.alpha = 1;
    if (!mask.destroyed) mask.renderable = true;
    shadow.mask = null;
    // Destroys the sprite's own texture, but not the picture, which belongs to the display.
    shadow.destroy({ texture: true, textureSource: true });
    this.below.destroy({ children: true });
    this.above.destroy({ children: true });
  }
}
