import { autoUpdate, computePosition, flip, offset, type Placement, shift, size } from '@floating-ui/dom';

export interface AnchorOptions {
  placement: Placement;
  /** The shift along the reference's side and the distance from it, in pixels. */
  offset: readonly [number, number];
  /** Without room on either side the box lies over its reference, and not beyond the page's edge. */
  mayCover?: boolean;
}

const EDGE = 8;

/**
 * Keeps a fixed box beside its reference while the page scrolls or resizes, on the other side where there is
 * no room. The stylesheet reads `data-placement` and `--ovd-anchor-shift` to place an arrow, and
 * `--ovd-anchor-width` (the reference's) and `--ovd-anchor-room` (the height that is free) to size a menu.
 * Returns what ends it.
 */
export function placeBox(
  reference: Element,
  box: HTMLElement,
  { placement, offset: [crossAxis, mainAxis], mayCover = false }: AnchorOptions,
): () => void {
  const middleware = [
    offset({ mainAxis, crossAxis }),
    flip({ padding: EDGE, fallbackStrategy: mayCover ? 'initialPlacement' : 'bestFit' }),
    shift({ padding: EDGE, crossAxis: mayCover }),
    size({
      padding: EDGE,
      apply({ availableHeight, rects }) {
        box.style.setProperty('--ovd-anchor-width', `${rects.reference.width}px`);
        box.style.setProperty('--ovd-anchor-room', `${availableHeight}px`);
      },
    }),
  ];
  async function place() {
    const result = await computePosition(reference, box, { placement, strategy: 'fixed', middleware });
    const { x = 0, y = 0 } = result.middlewareData.shift ?? {};
    box.style.left = `${result.x}px`;
    box.style.top = `${result.y}px`;
    box.style.setProperty('--ovd-anchor-shift', `${-(x || y)}px`);
    box.dataset.placement = result.placement;
  }
  return autoUpdate(reference, box, () => void place());
}
