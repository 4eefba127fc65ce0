/*
 * Makes the panels of three kinds of finger-joint box and lays them out flat around the bottom or
 * base plate, which is centred on the origin. Edges are joined to outlines, these are shifted to
 * the origin, and only then are the panels placed. Edges that meet must be made with the same
 * length and tab width, since these fix where fingers and notches lie. Walls that occur twice are
 * made once and placed twice, which works because placing returns new points.
 */
import {
  type BoxPanel,
  type BoxParams,
  boxMaterial,
  computeBoxSizes,
  makePanel,
  panelEdge,
  panelSlots,
  placePanel,
} from './box-panels';
import { joinPointLists, quarterTurns, sidePlacement } from './finger-joints';
import { matrixOf, scaling, translation } from './matrix';
import { boundsCorners, pointsBounds, pointsRect } from './rects';
import type { Size } from './types';

/**
 * The trimmed points lie on the inner base line. Kept in, they would cut a square of one thickness
 * out of each corner, which the front panel has to fill.
 */
const NOTCHES = { isOut: true, isTrimmed: true } as const;

/** An open box: bottom, front, back, left, right. */
export function boxWithFingerJoints(params: BoxParams): BoxPanel[] {
  const { IW, ID, OW, OD, OH } = computeBoxSizes(params);
  const material = boxMaterial(params);
  const t = material.thickness;

  const bottom = makePanel(allFingers({ width: IW, height: ID }, material));
  const wall = (width: number, isOut: boolean) => {
    const size = { width, height: OH };
    const outline = joinPointLists(
      [{ x: 0, y: 0 }],
      panelEdge('right', size, material, { isOut }),
      [{ x: width, y: OH }],
      panelEdge('left', size, material, { isOut }),
    );
    // Only the outline is shifted to the origin, so the slots have to follow: the left edge sticks
    // out by t, hence the move to the right. With a height of 60 and a thickness of 3 the slots
    // span y 54 to 57, which leaves a strip of 3 below them.
    return makePanel(outline, panelSlots(width, material, translation(t, OH - t)));
  };
  const front = wall(IW, true);
  const side = wall(ID, false);

  return [
    placePanel(bottom, translation(-OW / 2, -OD / 2)),
    placePanel(front, translation(-OW / 2, -OD / 2 - OH - t)),
    placePanel(front, quarterTurns(2), translation(OW / 2, OD / 2 + OH + t)),
    placePanel(side, quarterTurns(-1), translation(-OW / 2 - OH - t, OD / 2)),
    placePanel(side, quarterTurns(1), translation(OW / 2 + OH + t, -OD / 2)),
  ];
}

/** Four walls in the slots of a wider base plate, and a lid: base plate, front, back, left, right, lid. */
export function basedBox(params: BoxParams & { edgeWidth: number }): BoxPanel[] {
  const { IW, ID, IH, OW, OD, OH } = computeBoxSizes(params);
  const material = boxMaterial(params);
  const t = material.thickness;
  const e = params.edgeWidth;
  const plate = { width: OW + 2 * e, height: OD + 2 * e };

  // The slots lie outwards from a rectangle of IW by ID. An edge width of 12 and a thickness of 3
  // move it by 15, so the top slots span y 12 to 15 and a rim of 12 stays free around the walls.
  const toWalls = translation(e + (OW - IW) / 2, e + (OD - ID) / 2);
  const slots = (['top', 'right', 'bottom', 'left'] as const).flatMap((side, index) =>
    panelSlots(index % 2 === 0 ? IW : ID, material, matrixOf(sidePlacement(side, IW, ID), toWalls)),
  );
  const base = makePanel(boundsCorners({ minX: 0, minY: 0, maxX: plate.width, maxY: plate.height }), slots);

  const frontSize = { width: IW, height: IH };
  const edges = [
    panelEdge('top', frontSize, material, NOTCHES),
    panelEdge('right', frontSize, material, NOTCHES),
    panelEdge('bottom', frontSize, material),
    panelEdge('left', frontSize, material, NOTCHES),
  ] as const;
  // The bounds reach t beyond the upper corners, which gives the top its square ends. At the lower
  // end only the fingers go past IH, so no corner points are added there.
  const [topLeft, topRight] = boundsCorners(pointsBounds(edges.flat()));
  const front = makePanel(joinPointLists([topLeft!], edges[0], [topRight!], edges[1], edges[2], edges[3]));

  const sideSize = { width: ID, height: IH };
  // The left and right edges are trimmed because the top and bottom edges already hold the
  // corners.
  const side = makePanel(
    joinPointLists(
      panelEdge('top', sideSize, material, { isOut: true }),
      panelEdge('right', sideSize, material, { isTrimmed: true }),
      panelEdge('bottom', sideSize, material),
      panelEdge('left', sideSize, material, { isTrimmed: true }),
    ),
  );
  const lid = makePanel(allFingers({ width: IW, height: ID }, material));

  return [
    placePanel(base, translation(-plate.width / 2, -plate.height / 2)),
    placePanel(front, translation(-OW / 2, -OD / 2 - OH - t - e)),
    placePanel(
      front,
      translation(-OW / 2, -OH / 2),
      quarterTurns(2),
      translation(OW / 2, OH / 2),
      translation(-OW / 2, OD / 2 + t + e),
    ),
    placePanel(side, translation(-OD / 2, -OH), quarterTurns(-1), translation(-plate.width / 2 - t, 0)),
    placePanel(side, translation(-OD / 2, -OH), quarterTurns(1), translation(plate.width / 2 + t, 0)),
    placePanel(lid, translation(-OW / 2, -OD - plate.height / 2 - OH - 2 * t)),
  ];
}

/** Six panels: bottom, front, back, left, right, top. */
export function closedBox(params: BoxParams): BoxPanel[] {
  const { IW, ID, IH } = computeBoxSizes(params);
  const material = boxMaterial(params);
  const t = material.thickness;

  const floor = makePanel(allFingers({ width: IW, height: ID }, material));

  const frontSize = { width: IW, height: IH };
  const [top, right, bottom, left] = (['top', 'right', 'bottom', 'left'] as const).map((side) =>
    panelEdge(side, frontSize, material, NOTCHES),
  );
  // Each corner becomes a list of its own, so that it can be joined between two edges.
  const corners = boundsCorners(pointsBounds([top!, right!, bottom!, left!].flat())).map((corner) => [
    corner,
  ]);
  const front = makePanel(
    joinPointLists(corners[0]!, top!, corners[1]!, right!, corners[2]!, bottom!, corners[3]!, left!),
  );

  const sideSize = { width: ID, height: IH };
  const side = makePanel(
    joinPointLists(
      panelEdge('top', sideSize, material, { isOut: true }),
      panelEdge('right', sideSize, material, { isTrimmed: true }),
      panelEdge('bottom', sideSize, material, { isOut: true }),
      panelEdge('left', sideSize, material, { isTrimmed: true }),
    ),
  );

  const [s0, s1, s3] = [floor, front, side].map(({ outline }): Size => pointsRect(outline)) as [
    Size,
    Size,
    Size,
  ];
  // The wall stands centred above the origin. From there it is turned to its side of the bottom.
  const standing = ({ width, height }: Size) => translation(-width / 2, -height);
  // Neighbours are t apart. Flipping the right wall after its turn makes it the mirror image of
  // the left one, and doesn't move it, as it is still centred on the x axis.
  return [
    placePanel(floor, translation(-s0.width / 2, -s0.height / 2)),
    placePanel(front, standing(s1), translation(0, -t - s0.height / 2)),
    placePanel(front, standing(s1), quarterTurns(2), translation(0, t + s0.height / 2)),
    placePanel(side, standing(s3), quarterTurns(-1), translation(-t - s0.width / 2, 0)),
    placePanel(side, standing(s3), quarterTurns(1), scaling(1, -1), translation(t + s0.width / 2, 0)),
    placePanel(floor, standing(s0), translation(0, -2 * t - s0.height / 2 - s1.height)),
  ];
}

/**
 * The edges run clockwise, each beginning where the one before it ends, and the corner that they
 * share is kept once.
 */
function allFingers(size: Size, material: ReturnType<typeof boxMaterial>) {
  return joinPointLists(
    ...(['top', 'right', 'bottom', 'left'] as const).map((side) => panelEdge(side, size, material)),
  );
}
