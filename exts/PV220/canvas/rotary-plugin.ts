import type { CanvasView } from '@/canvas/core/canvas-context';
import { PageMarginPlugin } from '../../film/canvas/page-margin-plugin';
import {
  computeKeepOutLayout,
  KEEP_OUT_ALPHA,
  type KeepOutLayout,
  type KeepOutMargin,
  keepOutStrips,
} from './keep-out';
import {
  bearingSymbols,
  DEGREE_LABEL_FONT_SIZE,
  degreeLabels,
  keepOutLabels,
  LABEL_GAP,
  type LabelSpec,
  type RotaryLabels,
  rotaryColors,
  SYMBOL_BOX,
} from './rotary-symbols';
import { CUT_LINE_WIDTH, dashes, placeByMiddle, scaleOf } from './view-drawing';

/** In pixels. */
const BEARING_SYMBOL_SIZE = 28;
const SYMBOL_GAP = 4;

export interface RotaryRequest extends RotaryLabels {
  width: number;
  height: number;
  keepOutMargin?: KeepOutMargin;
  modelingType?: string;
  /** "top"; with any other value, the object lies along the side. */
  orientation?: string;
}

/** Shows on the unrolled surface of an object where its sides are. Lines and symbols keep their size at each zoom. */
export class RotaryAttachmentCanvasPlugin extends PageMarginPlugin {
  sceneParams?: KeepOutLayout;
  private request?: RotaryRequest;
  private viewport?: CanvasView;

  init(viewport: CanvasView): void {
    this.viewport = viewport;
  }

  private get scale(): number {
    return scaleOf(this.viewport);
  }

  override drawPageMargin(request: RotaryRequest): void {
    this.clear();
    this.request = request;
    const { width, height, keepOutMargin, orientation } = request;
    const layout = computeKeepOutLayout(width, height, keepOutMargin, orientation);
    this.sceneParams = layout;
    for (const strip of keepOutStrips(layout)) this.shade(strip, KEEP_OUT_ALPHA);
    for (const at of [1, 2, 3]) this.drawQuarter(layout, at);
  }

  /** Draws a line across the object, and a symbol of how the object stands there. `at` is 1 to 3. */
  private drawQuarter({ fullRect, orientation }: KeepOutLayout, at: number): void {
    const { scale, request } = this;
    const [x, y, width, height] = fullRect;
    const isTop = orientation === 'top';
    const color = at === 2 ? rotaryColors.middle : rotaryColors.line;
    const paint = { viewType: 'print', fill: { visible: true, color, alpha: 1 }, stroke: { visible: false } };
    const line = this.draw('PATH', { dPath: dashes((isTop ? height : width) * scale), ...paint });
    line?.scale.set(1 / scale);
    const shift = CUT_LINE_WIDTH / 2 / scale;
    if (isTop) line?.position.set(x + (width * at) / 4 + shift, y);
    else line?.position.set(x, y + (height * at) / 4 - shift);
    if (line && isTop) line.rotation = Math.PI / 2;

    const symbol = bearingSymbols(request?.modelingType)[isTop ? 3 - at : at - 1];
    if (!symbol) return;
    const icon = this.draw('PATH', { dPath: symbol.dPath, ...paint });
    if (!icon) return;
    placeByMiddle(icon);
    icon.scale.set(BEARING_SYMBOL_SIZE / SYMBOL_BOX / scale);
    const { degreeLabelFontSize = DEGREE_LABEL_FONT_SIZE } = request ?? {};
    const reach = SYMBOL_GAP + BEARING_SYMBOL_SIZE / 2;
    const below = (LABEL_GAP.below + degreeLabelFontSize + reach) / scale;
    if (isTop) icon.position.set(x + (width * at) / 4, y + height + below);
    else icon.position.set(x + width + (LABEL_GAP.beside - reach) / scale, y + (height * at) / 4);
    icon.angle = symbol.turn - (isTop ? 0 : 90);
  }

  onViewportScale(): void {
    if (this.request) this.drawPageMargin(this.request);
  }

  /** The labels, for the code that shows the canvas, as a plugin can't draw texts. */
  getLabelSpecs(): LabelSpec[] {
    const { sceneParams: layout, request } = this;
    if (!layout || !request) return [];
    return [...degreeLabels(layout, request, this.scale), ...keepOutLabels(layout, request)];
  }

  /** Without a request there are no labels any more. */
  override destroy(): void {
    super.destroy();
    this.request = undefined;
  }
}
