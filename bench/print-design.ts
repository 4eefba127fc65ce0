import { KCanvas } from '@/canvas';
import { shapeRecords, smoothShapes } from './shape-scenes';

const WORLD = { width: 300, height: 400 };
/** Room for bars on both sides of the content. */
const BAR = 20;

/** Prepares a canvas with a design as large as its world. It is printed once in small, so that all code is loaded. */
export async function preparePrint(): Promise<() => Promise<void>> {
  const canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 400 },
    viewportConfig: { worldWidth: WORLD.width, worldHeight: WORLD.height },
  });
  await canvas.ready;
  const frame = { type: 'RECT', x: BAR, y: 0, width: WORLD.width - 2 * BAR, height: WORLD.height };
  canvas.addDisplayToContainerByJSON([frame, ...shapeRecords(smoothShapes(100))]);
  const print = (scaleNum: number) =>
    canvas.exportPrintImg({
      objShot: { scaleNum },
      mirrorFlip: 'x',
      worldSize: WORLD,
      worldPadding: { left: 0, top: 0, right: 0, bottom: 0 },
      colorBar: { enabled: true, barWidth: BAR / 2, position: 'left-right' },
    });
  await print(4);
  let result: unknown;
  return async () => {
    result = await print(300 / 25.4);
    // The app also keeps the picture in memory while it prints.
    void result;
  };
}
