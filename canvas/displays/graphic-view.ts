import { whenPathKitStarts } from '../kit/path-kit';
import type { Triangles } from '../kit/tessellator';
import { seenOnWhite } from '../paint/color-number';
import { isGradientPaint } from '../paint/display-style';
import type { GradientTexture } from '../paint/gradient-painter';
import { fillTriangles } from '../path/fill-triangles';
import type { Contour, Outline } from '../path/outline';
import type { StrokedPath } from '../path/stroke-triangles';
import type { Paint } from '../vocab/display-style';
import { ViewType } from '../vocab/display-types';
import type { KGraphic } from './k-graphic';
import { PaintedMesh } from './painted-mesh';
import { PrintStroke } from './print-stroke';

/** A shape as it was last drawn. Each new shape is a new object, which tells the parts that they are out of date. */
export interface DrawnShape extends Outline, StrokedPath {}

interface Part {
  mesh: PaintedMesh;
  shape?: DrawnShape;
  /** The gradient that the mesh shows. It is kept, as painting it takes long. */
  gradient?: Paint;
}

/**
 * The visible parts of a vector display: its fill, its stroke in the print view, and a hairline in the laser view or under
 * the pointer. Each part is made when it is first shown, and rebuilt only for a new shape.
 */
export class GraphicView {
  private fill?: Part;
  private stroke?: Part & { mesh: PrintStroke };
  private line?: Part;
  private stopWaiting?: () => void;

  constructor(private readonly owner: KGraphic) {}

  update(shape: DrawnShape): void {
    this.updateFill(shape);
    this.updateStroke(shape);
    this.updateLine(shape);
    this.liftAreas();
  }

  /** Moves the fill and the hairline into the owner's layer above its neighbours' strokes, if it has one. */
  private liftAreas(): void {
    const { layerOfAreas: layer } = this.owner;
    for (const mesh of [this.fill?.mesh, this.line?.mesh]) {
      if (mesh && layer) layer.attach(mesh);
      else if (mesh) mesh.parentRenderLayer?.detach(mesh);
    }
  }

  /** Without the path kit, a shape is drawn only roughly. Draws it again when the kit is loaded. */
  private drawAgainWithKit(): void {
    this.stopWaiting ??= whenPathKitStarts(() => {
      this.stopWaiting = undefined;
      this.owner.draw();
    });
  }

  /** Undefined without a visible stroke. */
  get strokeMesh(): PrintStroke | undefined {
    return this.stroke?.mesh.visible ? this.stroke.mesh : undefined;
  }

  private updateFill(shape: DrawnShape): void {
    const { owner } = this;
    if (!owner.hasVisibleFill()) {
      if (this.fill) this.fill.mesh.visible = false;
      return;
    }
    this.fill ??= { mesh: owner.addChildAt(new PaintedMesh(), 0) };
    const { mesh } = this.fill;
    mesh.visible = true;
    const isNew = this.fill.shape !== shape;
    if (isNew) mesh.setShape(fillTriangles(shape.contours, shape.fillRule));
    this.fill.shape = shape;
    if (owner.viewType === ViewType.PRINT) {
      this.paint(this.fill, owner.displayStyle!.fill!, isNew, () => owner.getFillGradientTexture());
    } else {
      this.fill.gradient = undefined;
      mesh.setColor(this.laserColor('fillColor'));
    }
  }

  private updateStroke(shape: DrawnShape): void {
    const { owner } = this;
    if (!owner.isStrokeStyleVisible()) {
      if (this.stroke) this.stroke.mesh.visible = false;
      return;
    }
    this.stroke ??= { mesh: owner.addChildAt(new PrintStroke(), this.fill ? 1 : 0) };
    const { mesh } = this.stroke;
    mesh.visible = true;
    const paint = owner.displayStyle!.stroke!;
    // An outside stroke lies below the fill. Around a dense path it isn't cut off at the outline, and the fill hides its
    // inner half.
    const place = this.fill && paint.alignment !== 1 ? 1 : 0;
    if (owner.getChildIndex(mesh) !== place) owner.setChildIndex(mesh, place);
    const isNew = mesh.follow(shape, owner.getRelativeTransform(), paint);
    if (mesh.isMakeshift) this.drawAgainWithKit();
    this.paint(this.stroke, paint, isNew, () => owner.getStrokeGradientTexture());
  }

  private updateLine(shape: DrawnShape): void {
    const { owner } = this;
    // A line has no area, so even with a fill it needs the hairline. For filled shapes it is left out, as it would cost a
    // draw call each.
    const isNeeded = owner.hasVisibleStroke() || !this.fill?.mesh.geometry.indices.length;
    if (!owner.isHighlight && !(owner.viewType === ViewType.LASER && isNeeded)) {
      if (this.line) this.line.mesh.visible = false;
      return;
    }
    this.line ??= { mesh: owner.addChild(new PaintedMesh('line-list')) };
    const { mesh } = this.line;
    mesh.visible = true;
    if (this.line.shape !== shape) mesh.setShape(linesAlong(owner.hairlines(shape.contours)));
    this.line.shape = shape;
    const { hoverColor = 0 } = owner.config;
    mesh.setColor(owner.isHighlight ? hoverColor : this.laserColor('lineColor'));
  }

  /**
   * Layer colours are darkened to be seen on white, as they only tell the layers apart. The display's own colours are shown
   * as they are.
   */
  private laserColor(name: 'fillColor' | 'lineColor'): number {
    const { config, layerColor } = this.owner;
    const color = this.owner.getRenderColor()[name];
    return layerColor && !config.skipLayerColor ? seenOnWhite(color) : color;
  }

  private paint(
    part: Part,
    paint: Paint,
    isNewShape: boolean,
    renderGradient: () => GradientTexture | undefined,
  ): void {
    const isGradient = isGradientPaint(paint);
    if (isGradient && part.gradient === paint && !isNewShape) return;
    const gradient = isGradient ? renderGradient() : undefined;
    part.gradient = gradient && paint;
    if (gradient) part.mesh.setGradient(gradient);
    else part.mesh.setColor(paint.color, paint.alpha);
  }

  destroy(): void {
    this.stopWaiting?.();
    for (const part of [this.fill, this.stroke, this.line]) part?.mesh.destroy();
  }
}

/** Lines that are one pixel wide at any zoom. */
export function linesAlong(contours: readonly Contour[]): Triangles {
  const vertices = new Float32Array(contours.reduce((sum, contour) => sum + contour.length, 0));
  const elements = new Uint32Array(vertices.length - 2 * contours.length);
  let point = 0;
  let element = 0;
  for (const contour of contours) {
    vertices.set(contour, 2 * point);
    const last = point + contour.length / 2 - 1;
    for (; point < last; point++) {
      elements[element++] = point;
      elements[element++] = point + 1;
    }
    point++;
  }
  return { vertices, elements };
}
