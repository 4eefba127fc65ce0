/*
 * Draws the page margins through the base class, then covers each strip outside the printable area
 * with a translucent shade and a hatch. The layout is computed anew at each draw and kept in
 * `sceneParams`. Without a `keepOutMargin` all sides count as 0, so no strip is drawn.
 */
import { PageMarginPlugin, type PageMargins } from '../../film/canvas/page-margin-plugin';
import {
  computeKeepOutLayout,
  hatch,
  KEEP_OUT_ALPHA,
  type KeepOutLayout,
  type KeepOutMargin,
  keepOutStrips,
} from './keep-out';

const HATCH_COLOR = 0xc7cad0;
const HATCH_ALPHA = 0.6;

/** Also shades what the printer can't reach or isn't to print on. */
export class AttachmentCanvasPlugin extends PageMarginPlugin {
  sceneParams?: KeepOutLayout;

  override drawPageMargin({ keepOutMargin, ...margins }: PageMargins & { keepOutMargin?: KeepOutMargin }) {
    super.drawPageMargin(margins);
    const layout = computeKeepOutLayout(margins.width, margins.height, keepOutMargin);
    this.sceneParams = layout;
    for (const strip of keepOutStrips(layout)) {
      this.shade(strip, KEEP_OUT_ALPHA);
      // The hatch follows the diagonal of the full area, not of the strip, so its lines run on
      // from strip to strip.
      this.draw('PATH', {
        ...{ dPath: hatch(layout.fullRect, strip), viewType: 'print' },
        fill: { visible: false },
        stroke: { visible: true, color: HATCH_COLOR, alpha: HATCH_ALPHA, width: 1 },
      });
    }
  }
}
