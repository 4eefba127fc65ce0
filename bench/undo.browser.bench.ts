/*
 * Undoes and redoes the adding of 10,000 shapes, measured against making and destroying as many
 * displays. The adding is recorded once in `prepare`.
 */
import { CanvasDriver } from '@/canvas/testing/driver';
import { uuid } from '@/common/ids';
import type { Bench } from './measure';
import { displayShapes, shapeRecords, smoothShapes } from './shape-scenes';

const SHAPES = 10_000;

export const bench: Bench = {
  title: `taking back ${SHAPES.toLocaleString('en')} added shapes and adding them again, against making them`,
  limit: 2.2,
  rounds: 4,
  prepare() {
    const texts = smoothShapes(SHAPES);
    const { canvas } = new CanvasDriver().load([{ type: 'RECT', width: 10, height: 10 }]);
    const displays = canvas.addDisplayToContainerByJSON(
      shapeRecords(texts).map((record) => ({ ...record, id: uuid() })),
    );
    canvas.recordOperationLog(displays);
    return {
      baseline: () => displayShapes(texts).destroy({ children: true }),
      // Undo and redo belong together: the pair leaves the shapes in place, so the next run finds
      // the same state.
      subject() {
        canvas.undo();
        canvas.redo();
      },
      end: () => canvas.destroy(),
    };
  },
};
