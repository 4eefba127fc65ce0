import { autoUpdate, computePosition, flip, offset, type Placement, shift } from '@floating-ui/dom';

export interface AnchorOptions {
  placement: Placement;
  /** The shift along the reference's side and the distance from it, in pixels. */
  offset: readonly [number, number];
}

const EDGE = 8;

/**
 * Keeps a fixed box beside its reference while the page scrolls or resizes, on the other side where there is
 * no room. The stylesheet reads `data-placement` and `--ovd-anchor-shift` to place an arrow. Returns what
 * ends it.
 */
export function placeBox(
  reference: Element,
  box: HTMLElement,
  { placement, offset: [crossAxis, mainAxis] }: AnchorOptions,
): () => void {
  async function place() {
    const result = await computePosition(reference, box, {
      placement,
      strategy: 'fixed',
      middleware: [offset({ mainAxis, crossAxis }), flip({ padding: EDGE }), shift({ padding: EDGE })],
    });
    const { x = 0, y = 0 } = result.middlewareData.shift ?? {};
    box.style.left = `${result.x}px`;
    box.style.top = `${result.y}px`;
    box.style.setProperty('--ovd-anchor-shift', `${-(x || y)}px`);
    box.dataset.placement = result.placement;
  }
  return autoUpdate(reference, box, () => void place());
}
