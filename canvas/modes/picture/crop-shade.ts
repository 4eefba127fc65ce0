/*
 * Draws four dark strips around a hole, and none without a hole. Pixi calls `follow` on each
 * render, so the screen and the hole are read anew there, but the strips are rebuilt only if a
 * number has changed.
 */
import { Graphics } from 'pixi.js';
import type { Bounds, Size } from '../../geometry/types';

const SHADE = { color: 0x000000, alpha: 0.4 } as const;

/** Darkens the screen around a box, and follows it through drags and zooms. */
export class CropShade extends Graphics {
  private drawn = '';

  constructor(
    private readonly screen: () => Size,
    private readonly hole: () => Bounds | undefined,
  ) {
    super({ label: 'SHADOW', eventMode: 'none' });
    this.onRender = () => this.follow();
  }

  follow(): void {
    const hole = this.hole();
    const { width, height } = this.screen();
    const state = hole ? [width, height, hole.minX, hole.minY, hole.maxX, hole.maxY].join() : '';
    if (state === this.drawn) return;
    this.drawn = state;
    this.clear();
    if (!hole) return;
    const { minX, minY, maxX, maxY } = hole;
    this.rect(0, 0, width, Math.max(0, minY));
    this.rect(0, maxY, width, Math.max(0, height - maxY));
    // The side strips span just the hole's height, as the first two cover the full width.
    this.rect(0, minY, Math.max(0, minX), maxY - minY);
    this.rect(maxX, minY, Math.max(0, width - maxX), maxY - minY);
    this.fill(SHADE);
  }
}
