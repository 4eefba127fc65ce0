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

/** A shape as it was drawn last. A new one is another object, by which its parts know that they are out of date. */
export interface DrawnShape extends Outline, StrokedPath {}

interface Part {
  mesh: PaintedMesh;
  shape?: DrawnShape;
  /** The gradient that the mesh shows; painting it again takes long. */
  gradient?: Paint;
}

/**
 * What one sees of a vector display: its fill, its stroke in the print view, and a hairline for the laser view and for
 * the display under the pointer. Each is made when it first shows, and only a new shape builds it again.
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

  /** What shows above the strokes of its neighbours, too. */
  private liftAreas(): void {
    const { layerOfAreas: layer } = this.owner;
    for (const mesh of [this.fill?.mesh, this.line?.mesh]) {
      if (mesh && layer) layer.attach(mesh);
      else if (mesh) mesh.parentRenderLayer?.detach(mesh);
    }
  }

  /** What was drawn as well as it goes without the path kit is drawn again with it. */
  private drawAgainWithKit(): void {
    this.stopWaiting ??= whenPathKitStarts(() => {
      this.stopWaiting = undefined;
      this.owner.draw();
    });
  }

  /** Empty without a visible stroke. */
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
    if (isNew) {
      const triangles = fillTriangles(shape.contours, shape.fillRule);
      mesh.setShape(triangles);
      if (triangles.isMakeshift) this.drawAgainWithKit();
    }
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
    // One outside of a dense path is not cut off at the outline: the fill covers what lies within.
    const place = this.fill && paint.alignment !== 1 ? 1 : 0;
    if (owner.getChildIndex(mesh) !== place) owner.setChildIndex(mesh, place);
    const isNew = mesh.follow(shape, owner.getRelativeTransform(), paint);
    if (mesh.isMakeshift) this.drawAgainWithKit();
    this.paint(this.stroke, paint, isNew, () => owner.getStrokeGradientTexture());
  }

  private updateLine(shape: DrawnShape): void {
    const { owner } = this;
    // A filled line has no area that could show. Around all fills the outline would cost a draw call for each.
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

  /** Only those of layers are there to tell them apart; colours of its own show as they are. */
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

/** Lines of one pixel, however far one zooms in. */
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
