/*
 * Joins the outlines of several displays into one display, and prepares them for boolean
 * operations. Both ways first bring each outline into the coordinates of a common container. For a
 * compound path, the look and layer are chosen from the sources, then the path texts are strung
 * together and handed to a MakeDisplay function, which makes a PATH display unless the caller
 * passes another one.
 */
import type { Container } from 'pixi.js';
import { copyData } from '@/common/plain-data';
import type { PathInfo } from '../geometry/bool-op';
import { FillRule } from '../geometry/fill-rule';
import { KitCommandRecorder } from '../geometry/kit-command-recorder';
import { IDENTITY, invertMatrix, multiplyMatrices } from '../geometry/matrix';
import { transformPath } from '../geometry/svg-path';
import type { Matrix } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import type { Display } from './display';
import type { OutlinedDisplay } from './display-paths';
import { createDisplayFn } from './factory';
import { matrixIn, setTransformFromMatrix } from './transforms';

const PRECISION = 6;

/** The displays' outlines for a boolean operation, in the coordinates of the container. */
export function displaysToPathInfos(displays: readonly OutlinedDisplay[], container: Container): PathInfo[] {
  return displays.map((display) => {
    const path = new KitCommandRecorder(matrixIn(display, container));
    display.toPathData().runOn({ path });
    // A display without a fill rule of its own counts as NONZERO.
    return [path.commands, null, (display as { fillRule?: FillRule }).fillRule ?? FillRule.NONZERO];
  });
}

/** The visible parts of a component, or the display itself. A component has no colours or fill of its own. */
export const leavesOf = (display: Display): Display[] =>
  display.type === DisplayType.COMPONENT
    ? display.displays.filter(({ visible }) => visible).flatMap(leavesOf)
    : [display];

/**
 * Hidden parts of a component don't count, so one whose only filled part is hidden is not filled.
 */
export const isFilled = (display: Display): boolean => leavesOf(display).some(({ isFill }) => isFill);

/**
 * A component without visible parts falls back to its own style. The style is copied, so that
 * changes to the result don't reach the source.
 */
export const lookOf = (display: Display): Display['displayStyle'] =>
  copyData((leavesOf(display)[0] ?? display).displayStyle);

type MakeDisplay = (record: DisplayPatch) => Display | undefined;
const makePath: MakeDisplay = (record) => createDisplayFn(DisplayType.PATH, record);

/**
 * One path that covers the same area of the container as the displays. It takes the first display's layer and the last one's
 * place.
 */
export function buildCompoundPathDisplay(
  displays: readonly OutlinedDisplay[],
  container: Container,
  record: DisplayPatch = {},
  extraMatrix: Matrix = IDENTITY,
  makeDisplay?: MakeDisplay,
): Display | undefined {
  const first = displays[0];
  const last = displays.at(-1);
  if (!first || !last) return undefined;
  const { viewType, layerColor, layerTag } = first;
  const own: DisplayPatch = {
    ...lookOf(first),
    viewType,
    layerColor,
    layerTag,
    groupTag: last.groupTag,
    zOrder: last.zOrder,
    isFill: displays.some(isFilled),
  };
  // A source can only be named when there is exactly one.
  if (displays.length === 1) own.sourceId = first.id;
  // What was taken from the sources is spread last and so wins over the same fields in the
  // caller's record.
  return combineDisplayPaths(displays, container, { ...record, ...own }, extraMatrix, makeDisplay);
}

/**
 * The matrix is taken out of the path text and put on the display instead, so the two cancel out.
 * With a scale of 2, a point at 10 in the container is written as 5, and the display's own scale
 * shows it at 10 again.
 */
export function combineDisplayPaths(
  displays: readonly OutlinedDisplay[],
  container: Container,
  record: DisplayPatch,
  extraMatrix: Matrix = IDENTITY,
  makeDisplay = makePath,
): Display | undefined {
  if (displays.length === 0) return undefined;
  const toOwn = invertMatrix(extraMatrix);
  const dPath = displays
    .map((display) => {
      // The rightmost matrix applies first: from the display to the container, then into the space
      // of the new path.
      const matrix = multiplyMatrices(toOwn, matrixIn(display, container));
      return transformPath(display.toPathData().toString(), matrix, {
        fractionPrecision: PRECISION,
      }).toString();
    })
    .join('');
  const combined = makeDisplay({ ...record, dPath });
  if (!combined) return undefined;
  // Pixi refreshes localTransform lazily, so it has to be brought up to date before it is read.
  // The extra matrix then goes on top of any transform the new display already has.
  combined.updateLocalTransform();
  setTransformFromMatrix(combined, multiplyMatrices(extraMatrix, combined.localTransform));
  return combined;
}
