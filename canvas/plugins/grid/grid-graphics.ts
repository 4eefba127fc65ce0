import { type DestroyOptions, Graphics, GraphicsContext } from 'pixi.js';
import { mergeRecords } from '@/common/records';
import type { Size } from '../../geometry/types';
import { defaultGridConfig } from '../../vocab/defaults';

type LineStyle = { color: number; alpha: number; width: number; isNative: boolean };
export type GridOptions = Size & { [K in keyof typeof defaultGridConfig]: number | boolean };

/** More than a zoom needs. When there are more, the others belong to earlier settings. */
const MOST_DRAWINGS = 20;

/** Fine and coarse lines over the world, but not on its edges. */
export class GridGraphics extends Graphics {
  options: GridOptions;
  /** Finished drawings by their options, as a zoom changes back and forth between a few cell sizes. */
  private readonly drawings = new Map<string, GraphicsContext>();

  constructor(options: Partial<GridOptions> & Size) {
    // A render group of its own. Otherwise new grid lines would make the scene graph sort all displays again.
    super({ label: 'GRID', eventMode: 'none', isRenderGroup: true });
    this.options = { ...defaultGridConfig, ...options };
  }

  updateOptions(options: object): void {
    this.options = mergeRecords(this.options, options) as unknown as GridOptions;
  }

  redraw(): void {
    const key = Object.values(this.options).join();
    const known = this.drawings.get(key);
    const outdated = !known && this.drawings.size >= MOST_DRAWINGS ? [...this.drawings.values()] : [];
    this.context = known ?? new GraphicsContext();
    if (known) return;
    if (outdated.length > 0) this.drawings.clear();
    for (const drawing of outdated) drawing.destroy();
    this.drawings.set(key, this.context);
    this.draw();
  }

  draw(): void {
    const { options } = this;
    this.drawLines(options.cellSize as number, {
      color: options.lineColor as number,
      alpha: options.lineAlpha as number,
      width: options.lineWidth as number,
      isNative: !!options.lineNative,
    });
    this.drawLines(options.cellSize2 as number, {
      color: options.lineColor2 as number,
      alpha: options.lineAlpha2 as number,
      width: options.lineWidth2 as number,
      isNative: !!options.lineNative2,
    });
  }

  private drawLines(cell: number, { isNative, ...style }: LineStyle): void {
    if (!(cell > 0)) return;
    const { width, height } = this.options;
    for (let y = cell; y < height; y += cell) this.moveTo(0, y).lineTo(width, y);
    for (let x = cell; x < width; x += cell) this.moveTo(x, 0).lineTo(x, height);
    this.stroke({ ...style, pixelLine: isNative });
  }

  override destroy(options?: DestroyOptions): void {
    super.destroy(options);
    for (const drawing of this.drawings.values()) drawing.destroy();
    this.drawings.clear();
  }
}
