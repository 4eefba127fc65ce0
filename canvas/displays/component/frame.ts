import { Container } from 'pixi.js';
import { matrixOf, scaling, translation } from '../../geometry/matrix';
import { addRectToBounds, boundsToRect, emptyBounds } from '../../geometry/rects';
import type { Matrix, Point, Rect } from '../../geometry/types';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import type { Display } from '../display';
import { createDisplayFn } from '../factory';
import { setTransformFromMatrix } from '../transforms';

/** The coordinates of the component, for displays that lie in no container yet. */
export const FRAME = new Container();

/** The colour of frames and marks that operations add. */
const MARK_COLOR = '#fe0002';
export const MARK_LOOK = { layerColor: MARK_COLOR, layerTag: MARK_COLOR };

/** The upright box around the displays. */
export function rectOfDisplays(displays: readonly Display[]): Rect {
  const bounds = emptyBounds();
  for (const display of displays) {
    display.updateLocalTransform();
    const { x, y, width, height } = display.getLocalBounds();
    addRectToBounds(bounds, { x, y, width, height }, display.localTransform);
  }
  return displays.length > 0 ? boundsToRect(bounds) : { x: 0, y: 0, width: 0, height: 0 };
}

export function displaysToRecords(displays: readonly Display[]): DisplayJSON[] {
  return displays.map((display) =>
    (display as { toJSON(container: Container, options: { texture: boolean }): DisplayJSON }).toJSON(FRAME, {
      texture: true,
    }),
  );
}

/** A list with the new display, or an empty one if it can't be made. */
export function makeDisplay(type: string, record: DisplayPatch): Display[] {
  const display = createDisplayFn(type, record);
  return display ? [display] : [];
}

export function moveBy(display: Display, dx: number, dy: number): void {
  display.position.set(display.x + dx, display.y + dy);
}

/** Applies the matrix after the display's own transform. */
export function transformBy(display: Display, matrix: Matrix): void {
  display.updateLocalTransform();
  setTransformFromMatrix(display, matrixOf(display.localTransform, matrix));
}

export const scalingAbout = ({ x, y }: Point, factorX: number, factorY = factorX): Matrix =>
  matrixOf(translation(-x, -y), scaling(factorX, factorY), translation(x, y));
