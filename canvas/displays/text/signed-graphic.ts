import { type Container, type DestroyOptions, RenderLayer } from 'pixi.js';
import { copyData } from '@/common/plain-data';
import { CurveSampler } from '../../geometry/curve-sampler';
import { FillRule } from '../../geometry/fill-rule';
import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import { PathData } from '../../geometry/path-data';
import { addRectToBounds, boundsToRect, emptyBounds } from '../../geometry/rects';
import type { Bounds, Point, Rect } from '../../geometry/types';
import { clonePickDisplayStyle } from '../../paint/display-style';
import { outlineOf } from '../../path/outline';
import type { DisplayPatch } from '../../vocab/display-json';
import type { DisplayStyle } from '../../vocab/display-style';
import { GradientCanvas } from '../gradient-canvas';
import { KGraphic } from '../k-graphic';
import { addPointsToBounds } from '../real-points';
import type { SvgShape } from '../svg-shape';
import { type PartOwner, TextPart } from './text-part';
import { WeldModule } from './weld-module';

/** A display that shows signs, or one merged outline of them. Its own outline stays empty. */
export abstract class SignedGraphic extends KGraphic implements PartOwner {
  /** A copy of the text's style. Parts repaint their gradient only when they get another object. */
  partStyle: DisplayStyle = this.displayStyle;
  _weldMode: 'sync' | 'async' = 'async';
  private copiedStyle?: DisplayStyle;
  /** One part for each sign with an outline, in the order of the text. */
  protected signs: TextPart[] = [];
  private readonly weldModule = new WeldModule((record) => this.makeOutline(record));
  private isWeldDisabled = false;
  /** The last merge of the signs. */
  private welding?: Promise<void>;
  private layer?: RenderLayer;
  private canvases?: { fill: GradientCanvas; stroke: GradientCanvas };

  protected abstract get isWeld(): boolean;
  /** Whether the signs are mere lines, without an area to merge. */
  abstract get isSingleLine(): boolean;

  /** The parts that are shown: the merged outline, or the signs. */
  get computedSVG(): readonly TextPart[] {
    return this.canWeld ? this.outlines : this.signs;
  }

  get fillRule(): FillRule {
    return this.computedSVG[0]?.fillRule ?? FillRule.NONZERO;
  }

  private get outlines(): readonly TextPart[] {
    return this.weldModule.weldSVG as readonly TextPart[];
  }

  /** Called when the signs have moved. */
  protected followLayout(): void {
    // A gradient across the signs changes, too.
    this.copiedStyle = undefined;
    this.weldRun();
  }

  protected override buildPath(): PathData {
    return new PathData();
  }

  override draw(): void {
    this.refineCurves();
    super.draw();
  }

  /** The box around the signs. */
  protected override measure(): Rect {
    const bounds = emptyBounds();
    for (const sign of this.signs) {
      const { minX, minY, maxX, maxY } = sign.getLocalBounds();
      if (minX === maxX && minY === maxY) continue;
      sign.updateLocalTransform();
      addPointsToBounds(bounds, [minX, minY, maxX, minY, maxX, maxY, minX, maxY], sign.localTransform);
    }
    return bounds.minX > bounds.maxX ? { x: 0, y: 0, width: 0, height: 0 } : boundsToRect(bounds);
  }

  override reDraw(): void {
    if (this.copiedStyle !== this.displayStyle) this.partStyle = copyData(this.displayStyle);
    this.copiedStyle = this.displayStyle;
    for (const part of [...this.signs, ...this.outlines]) {
      part.follow();
      part.reDraw();
    }
  }

  /** Shared by all signs. Created when the text first has a gradient. */
  get gradientCanvases(): { fill: GradientCanvas; stroke: GradientCanvas } {
    this.canvases ??= { fill: new GradientCanvas(), stroke: new GradientCanvas() };
    return this.canvases;
  }

  override repaintIfBlank(): void {
    super.repaintIfBlank();
    this.canvases?.fill.repaintIfBlank();
    this.canvases?.stroke.repaintIfBlank();
  }

  /** Always the last child, even if others were added since. */
  get layerOfSigns(): RenderLayer {
    this.layer ??= new RenderLayer();
    if (this.children.at(-1) !== this.layer) this.addChild(this.layer);
    return this.layer;
  }

  override refineCurves(): void {
    for (const part of [...this.signs, ...this.outlines]) part.refineCurves();
  }

  // Merging the signs into one outline ("welding").

  /** Suspends merging: while a text is being typed, it shows its signs. */
  get weldDisabled(): boolean {
    return this.isWeldDisabled;
  }

  set weldDisabled(isDisabled: boolean) {
    if (isDisabled === this.isWeldDisabled) return;
    this.isWeldDisabled = isDisabled;
    if (isDisabled) this.weldCancel();
    else this.weldRun();
  }

  get canWeld(): boolean {
    const { isWeldCompute, weldSVG } = this.weldModule;
    return this.isWeld && !this.isWeldDisabled && !isWeldCompute && weldSVG.length > 0;
  }

  /** A phone that lacks a single-line font doesn't know it as such. A union of its signs would be empty. */
  private get wouldLoseLines(): boolean {
    return !this.isSingleLine && this.signs.some(({ hasBareLines }) => hasBareLines);
  }

  weldRun(): void {
    if (!this.isWeld || this.isWeldDisabled) return;
    if (this.signs.length === 0 || this.wouldLoseLines) this.weldCancel();
    else if (this._weldMode === 'sync') {
      this.weldModule.weldSync(...this.weldArguments);
      this.showWeld();
    } else void this.weldOperation();
  }

  /** Resolves when the merged outline is ready. */
  weldOperation(): Promise<void> {
    this.welding = this.unite();
    return this.welding;
  }

  private async unite(): Promise<void> {
    const operation = this.weldModule.weld(...this.weldArguments);
    // Meanwhile the signs are shown, as the old outline may have another text.
    this.showWeld();
    await operation;
    if (!this.destroyed) this.showWeld();
  }

  private get weldArguments(): Parameters<WeldModule['weld']> {
    return [this.signs, this, !this.isSingleLine, clonePickDisplayStyle(this.displayStyle ?? {})];
  }

  private makeOutline(record: DisplayPatch): TextPart {
    const outline = new TextPart(this);
    outline.canFill = !this.isSingleLine;
    outline.follow();
    this.addChild(outline);
    outline.parseJSON({ dPath: record.dPath, fillRule: record.fillRule });
    return outline;
  }

  private showWeld(): void {
    const { canWeld } = this;
    for (const sign of this.signs) sign.renderable = !canWeld;
    for (const outline of this.outlines) outline.renderable = canWeld;
  }

  weldCancel(): void {
    this.weldModule.clear();
    this.showWeld();
  }

  /** Makes sure that the merged outline is ready before the text is painted or sent in a job. */
  override async asyncRenderComputeTask(): Promise<void> {
    await super.asyncRenderComputeTask();
    if (!this.isWeld || this.isWeldDisabled || this.canWeld || this.wouldLoseLines) return;
    // Doesn't start a new merge while one is running: that would cancel the one that a job waits for, and the job would get
    // the separate signs.
    if (!this.weldModule.isWeldCompute) await this.weldOperation();
    // If the text changes meanwhile, another merge starts.
    while (this.weldModule.isWeldCompute) await this.welding;
  }

  // Questions about the outline.

  override toPathData(): PathData {
    return PathData.fromCommands(
      this.computedSVG.flatMap((part) => {
        part.updateLocalTransform();
        return part.toPathData().transform(part.localTransform).commands;
      }),
    );
  }

  override getSVGShape(): SvgShape {
    return { tag: 'path', attrs: { d: this.toPathData().toString(), 'fill-rule': this.fillRule } };
  }

  protected override outlinePoints(): number[][] {
    return outlineOf(this.toPathData(), new CurveSampler()).contours;
  }

  override countGraphicsPoints(): number {
    return this.computedSVG.reduce((sum, part) => sum + part.countGraphicsPoints(), 0);
  }

  override getRealPoints(relativeContainer: Container = this): Point[][] {
    return this.computedSVG.flatMap((part) => part.getRealPoints(relativeContainer));
  }

  override getRealBounds(bounds: Bounds = emptyBounds()): Bounds {
    for (const part of this.computedSVG) part.getRealBounds(bounds);
    return bounds;
  }

  override getStrokeRealBounds(): Bounds {
    const bounds = emptyBounds();
    for (const part of this.computedSVG) addRectToBounds(bounds, boundsToRect(part.getStrokeRealBounds()));
    return bounds;
  }

  override getStrokeBounds() {
    const box = super.getStrokeBounds();
    for (const part of this.computedSVG) if (part.dPath) box.enlarge(part.getStrokeBounds());
    return box;
  }

  override containsPointExact(point: Point): boolean {
    return this.computedSVG.some((part) => {
      part.updateLocalTransform();
      return part.containsPointExact(applyMatrix(invertMatrix(part.localTransform), point));
    });
  }

  /** The whole box can be hit, as signs are thin. */
  override containsPoint({ x, y }: Point): boolean {
    return this.getLocalBounds().containsPoint(x, y);
  }

  override destroy(options?: DestroyOptions): void {
    if (this.destroyed) return;
    this.weldModule.clear();
    const { canvases, signs } = this;
    this.signs = [];
    for (const sign of signs) sign.destroy({ children: true });
    super.destroy(options);
    canvases?.fill.destroy();
    canvases?.stroke.destroy();
  }
}
