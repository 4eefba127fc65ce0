import type { Container } from 'pixi.js';
import type { Display } from '../displays/display';
import { matrixIn, setTransformFromMatrix } from '../displays/transforms';
import { invertMatrix, multiplyMatrices } from '../geometry/matrix';
import type { Matrix } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { ViewType } from '../vocab/display-types';

type Stroked = Display & { redrawStroke?(): void; reDraw?(): void };

/** Gives a display the state of a record, and exactly its place when the record says it. */
export function applyDisplayJSON(display: Stroked, record: DisplayPatch, view: Container): void {
  const { matrixByViewport, ...attributes } = record as DisplayPatch & { matrixByViewport?: Matrix };
  display.parseJSON(attributes);
  if (!matrixByViewport || !display.parent) return;
  const parent = matrixIn(display.parent, view);
  setTransformFromMatrix(display, multiplyMatrices(invertMatrix(parent), matrixByViewport));
  // A text that still waited for its font: only its corner was known.
  const { charJSONs, x, y } = attributes as DisplayPatch & { charJSONs?: unknown[] };
  if (charJSONs?.length === 0 && display.getLocalBounds().width > 0) display.placeAt({ x: x!, y: y! }, view);
  renewStroke(display);
}

/** A stroke keeps its width, and was drawn for the transform of before. */
export function renewStroke(display: Stroked): void {
  if (display.viewType === ViewType.PRINT) (display.redrawStroke ?? display.reDraw)?.call(display);
}
