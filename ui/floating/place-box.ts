import { autoUpdate, computePosition, flip, offset, type Placement, shift, size } from '@floating-ui/dom';

export interface AnchorOptions {
  placement: Placement;
  /** In pixels: the shift along the side of the reference, and the distance from it. */
  offset: readonly [number, number];
  /** If there is no room on either side, the box may cover its reference. It always stays inside the page. */
  mayCover?: boolean;
}

const EDGE = 8;

/**
 * Keeps a fixed box beside its reference while the page scrolls or is resized. If there is no room, the box moves to the
 * other side. The stylesheet uses `data-placement` and `--ovd-anchor-shift` to place an arrow, and `--ovd-anchor-width` (the
 * width of the reference) and `--ovd-anchor-room` (the available height) for the size of a menu. Returns a function that
 * ends this.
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
