import type { Container } from 'pixi.js';
import type { Display } from '../displays/display';
import { matrixIn, setTransformFromMatrix } from '../displays/transforms';
import { invertMatrix, multiplyMatrices } from '../geometry/matrix';
import type { Matrix } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { ViewType } from '../vocab/display-types';

type Stroked = Display & { redrawStroke?(): void; reDraw?(): void };

/** Sets a display's state from a record, including its exact place if the record has a matrix. */
export function applyDisplayJSON(display: Stroked, record: DisplayPatch, view: Container): void {
  const { matrixByViewport, ...attributes } = record as DisplayPatch & { matrixByViewport?: Matrix };
  display.parseJSON(attributes);
  if (!matrixByViewport || !display.parent) return;
  const parent = matrixIn(display.parent, view);
  setTransformFromMatrix(display, multiplyMatrices(invertMatrix(parent), matrixByViewport));
  // The record was made while the text waited for its font, so only its corner is right.
  const { charJSONs, x, y } = attributes as DisplayPatch & { charJSONs?: unknown[] };
  if (charJSONs?.length === 0 && display.getLocalBounds().width > 0) display.placeAt({ x: x!, y: y! }, view);
  renewStroke(display);
}

/** Redraws the stroke after the display's transform has changed, as the stroke's width must stay the same. */
export function renewStroke(display: Stroked): void {
  if (display.viewType === ViewType.PRINT) (display.redrawStroke ?? display.reDraw)?.call(display);
}
