const SCALE_RATE = 0.95;
const GAP = 8;
const OVERLAP = 0.08;
const MIN_SCALE_Y = 0.3;
const ENTERING_TOP = -200;
const TOP_Z_INDEX = 110000;

/** If there are more cards, the others are hidden behind the pile. */
export const MAX_VISIBLE = 3;

export interface CardState {
  top: number;
  scaleX: number;
  scaleY: number;
  zIndex: number;
  opacity: number;
}

type Heights = ReadonlyMap<string, number>;

/**
 * Positions of the visible cards, which are given oldest first. The newest one is at the base. Each older one is scaled so
 * that its lower edge can be seen below the newer card.
 */
export function calcStackTopsAndScales(ids: string[], heights: Heights, baseTop: number) {
  const places: { id: string; top: number; scaleY: number }[] = [];
  let below: { top: number; shownHeight: number } | undefined;
  for (const id of ids.slice(-MAX_VISIBLE).reverse()) {
    const height = heights.get(id) ?? 0;
    let top = baseTop;
    let scaleY = 1;
    if (below && height > 0) {
      scaleY = Math.max((below.shownHeight + GAP) / height - OVERLAP, MIN_SCALE_Y);
      top = below.top + below.shownHeight - height * scaleY + GAP;
    }
    places.unshift({ id, top, scaleY });
    below = { top, shownHeight: height * scaleY };
  }
  return places;
}

interface EnterPhase {
  entering: ReadonlySet<string>;
  previousTops: ReadonlyMap<string, number>;
}

/**
 * The state of each visible card. In the enter phase, the new card is above the screen, and the others are at their old
 * positions.
 */
export function getAnimStates(
  ids: string[],
  heights: Heights,
  baseTop: number,
  enterPhase?: EnterPhase,
): Map<string, CardState> {
  const places = calcStackTopsAndScales(ids, heights, baseTop);
  return new Map(
    places.map(({ id, top, scaleY }, position) => {
      const depth = places.length - 1 - position;
      const state: CardState = {
        top,
        scaleX: SCALE_RATE ** depth,
        scaleY,
        zIndex: TOP_Z_INDEX - depth,
        opacity: 1,
      };
      if (enterPhase && depth === 0 && enterPhase.entering.has(id)) {
        state.top = ENTERING_TOP;
        state.opacity = 0;
      } else if (enterPhase) {
        state.top = enterPhase.previousTops.get(id) ?? top;
      }
      return [id, state];
    }),
  );
}
