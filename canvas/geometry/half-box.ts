/*
 * Works out the flat panels of an open box from its inner sizes. The compartments decide the inner
 * width, and from that come the outer sizes, the outlines of bottom and back, and the places of
 * the slots. The side outline depends on depth and height only, so one panel serves for both sides
 * and all walls. At the end the panels are set out in two rows.
 */
import {
  type BoxPanel,
  type BoxParams,
  boxMaterial,
  makePanel,
  panelEdge,
  panelSlots,
  placePanel,
} from './box-panels';
import { fingerEdge, joinPointLists, quarterTurns } from './finger-joints';
import { matrixOf, translation } from './matrix';
import { pointsRect } from './rects';
import type { Matrix, Point } from './types';

/** `depth` and `height` are inner sizes. Compartments without width are left out. */
export interface HalfBoxParams
  extends Pick<BoxParams, 'depth' | 'height' | 'materialThickness' | 'kerf' | 'tabWidth'> {
  section1?: number;
  section2?: number;
  section3?: number;
}

/**
 * An open box with triangular sides and walls between its compartments. The sides and walls come first, then the bottom and
 * the back.
 */
export function halfBox(params: HalfBoxParams): BoxPanel[] {
  const material = boxMaterial(params);
  const { thickness: t, tabWidth, k } = material;
  // Zero has to go as well as undefined, because the number of entries decides how many walls and
  // slot rows there are.
  const sections = [params.section1, params.section2, params.section3].filter((width) => !!width) as number[];
  // Walls stand only between compartments: widths 50 and 30 with thickness 3 give 50 + 30 + 3 = 83
  // inside and 89 outside.
  const IW = sections.reduce((sum, width) => sum + width, 0) + t * (sections.length - 1);
  const [ID, IH] = [params.depth, params.height];
  const [OW, OD, OH] = [IW, ID, IH].map((length) => length + 2 * t) as [number, number, number];

  // Bottom and back must get their slots at the same distances, so both go through here and differ
  // only in length and final placement.
  const walls = (length: number, ...steps: Matrix[]) =>
    repeatSlotRows(sections, t).flatMap((down) =>
      panelSlots(length, material, matrixOf(down, translation(t, 0), ...steps)),
    );
  const joint = { length: IW, tabWidth, thickness: t };

  const bottom = makePanel(
    joinPointLists(
      pointList([OW, t], [OW, OD], [0, OD], [0, t]),
      fingerEdge({ ...joint, padding: k, placement: translation(t, t) }),
    ),
    walls(ID, quarterTurns(-1), translation(0, OD)),
  );
  // Its padding has the opposite sign to the bottom's and its fingers point out, as these two
  // edges interlock.
  const back = makePanel(
    joinPointLists(
      pointList([0, OH], [0, 0], [OW, 0], [OW, OH]),
      fingerEdge({
        ...joint,
        padding: -k,
        isOut: true,
        removeStartAndEnd: true,
        placement: matrixOf(translation(t, 0), quarterTurns(2), translation(OW, OH - t)),
      }),
    ),
    walls(IH, quarterTurns(-1), translation(0, OH)),
  );
  const sideSize = { width: ID, height: IH };
  const side = makePanel(
    joinPointLists(
      pointList([-t, IH], [ID, -t]),
      panelEdge('right', sideSize, material),
      panelEdge('bottom', sideSize, material),
    ),
  );

  // A quarter turn swaps width and height and leaves the panel beside the origin, so it is moved
  // back by its former height.
  const upright = (panel: BoxPanel) =>
    placePanel(panel, quarterTurns(1), translation(pointsRect(panel.outline).height, 0));
  return layOutInRows(
    [
      [side, ...sections.map(() => side)],
      [upright(bottom), upright(back)],
    ],
    t,
  );
}

/** The distance of each wall from the edge. The first one stands at the edge. */
function repeatSlotRows(sections: number[], thickness: number): Matrix[] {
  // Widths 50 and 30 with thickness 3 give 3, 56 and 89: one row more than compartments, as many
  // as there are sides and walls.
  let down = 0;
  return [0, ...sections].map((width) => {
    down += thickness + width;
    return translation(0, down);
  });
}

function layOutInRows(rows: BoxPanel[][], gap: number): BoxPanel[] {
  let y = 0;
  return rows.flatMap((row) => {
    let x = 0;
    const sizes = row.map(({ outline }) => pointsRect(outline));
    // The sizes come from the outlines before the move, and the gap is added after each panel.
    const placed = row.map((panel, index) => {
      const moved = placePanel(panel, translation(x, y));
      x += sizes[index]!.width + gap;
      return moved;
    });
    y += Math.max(...sizes.map(({ height }) => height)) + gap;
    return placed;
  });
}

function pointList(...pairs: [number, number][]): Point[] {
  return pairs.map(([x, y]) => ({ x, y }));
}
