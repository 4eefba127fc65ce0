/*
 * Merges displays into one new PATH display with a boolean operation. The displays are turned into
 * path infos relative to FRAME, boolOp computes the outline, and makeDisplay wraps it. Components
 * are replaced by their flattened displays first.
 */
import { BoolOp, boolOp, type PathInfo } from '../../../geometry/bool-op';
import { displaysToPathInfos } from '../../compound-path';
import type { Display } from '../../display';
import type { OutlinedDisplay } from '../../display-paths';
import { FRAME, makeDisplay } from '../frame';
import { operation } from '../operation';

type Composed = Display & { getFlattenDisplay(): Display[] };
const isComposed = (display: Display): display is Composed => 'getFlattenDisplay' in display;
const infosOf = (displays: readonly Display[]) =>
  displaysToPathInfos(displays as readonly OutlinedDisplay[], FRAME);

/** Combines all displays to one path. Components always come first. */
export function combine(displays: readonly Display[], op: BoolOp): Display[] {
  // The input order only survives within each group: [a, component, b] is combined as the
  // component's leaves, then a, then b.
  const components = displays.filter(isComposed);
  const others = displays.filter((display) => !isComposed(display));
  const leaves = components.flatMap((component) => component.getFlattenDisplay());
  return combineInfos([...infosOf(leaves), ...infosOf(others)], op);
}

function combineInfos(pathInfos: PathInfo[], op: BoolOp): Display[] {
  const { dPath, fillRule } = boolOp({ op, pathInfos });
  return makeDisplay('PATH', { dPath, fillRule });
}

export const bool = operation({ op: '' }, (input, { op }) => {
  // The search turns a free text into a BoolOp value, so an unknown name fails here and doesn't
  // reach boolOp.
  const known = Object.values(BoolOp).find((name) => name === op);
  if (!known) throw new Error(`There is no boolean operation "${op}"`);
  return combine(input, known);
});
