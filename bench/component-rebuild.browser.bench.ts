/*
 * Times how long a canvas takes to apply a new prop to one selected component and to render the
 * result. The component is a single rectangle repeated as an array of 25 by 20, so one prop
 * reaches 500 displays. The canvas is set up once and serves all rounds.
 */
import { canvasReady, KCanvas } from '@/canvas';
import type { Bench } from './measure';
import { plainScript } from './plain-script';
import { skipDrawing } from './shape-scenes';

const COLUMNS = 25;
const ROWS = 20;
const LONGEST = 13;

export const bench: Bench = {
  title: `another prop for a component of ${COLUMNS * ROWS} displays, and its frame, against ${LONGEST} ms of plain script`,
  limit: 1,
  rounds: 40,
  async prepare() {
    await canvasReady;
    const canvas = new KCanvas({
      appConfig: { width: 400, height: 400, resolution: 1, antialias: false },
      viewportConfig: { worldWidth: 300, worldHeight: 300 },
    });
    await canvas.ready;
    skipDrawing(canvas.renderer!);
    const component = {
      type: 'COMPONENT',
      props: { width: { value: 5 } },
      template: [{ type: 'RECT', offsetX: 0, offsetY: 0, width: '{{width}}', height: 5, radius: 1 }],
      operations: [{ key: 'linearArray', params: { colNum: COLUMNS, rowNum: ROWS } }],
    };
    canvas.selected = canvas.addDisplayToContainerByJSON([component]);
    let width = 5;
    return {
      baseline: plainScript(LONGEST),
      subject() {
        // The width must differ from that of the run before, or there would be nothing to change.
        // It goes 5, 6, 5 and so on, and carries over from round to round.
        width = width === 5 ? 6 : 5;
        const props = { width: { value: width } };
        // Keeps the runs out of the operation log, which would otherwise gain an entry with each
        // round.
        canvas.updateDisplayObjectsAttributes({ props }, { needRecordOperationLog: false });
        canvas.render();
      },
      end: () => canvas.destroy(),
    };
  },
};
