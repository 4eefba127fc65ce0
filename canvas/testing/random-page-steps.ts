/*
 * Builds a table of named actions on photos, tracings, ink separation and SVG drawings, to be run
 * on the canvas of a driver. The actions take their choices from roll and their targets from the
 * current design, and return early where a target or the right mode is absent. Many are
 * asynchronous, so a caller has to await one before it starts the next.
 */
import { parseSvg } from '../io/svg/outside-uses';
import type { Roll } from './dice';
import type { CanvasDriver } from './driver';
import { LAYERS } from './random-steps';

const TOOLS = ['eraser', 'cutter', 'magicWand'] as const;
const drawing = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`;
const SHAPE = drawing('<rect width="10" height="10"/>');
const SHAPES = drawing('<rect width="10" height="10"/><circle cx="30" cy="20" r="5"/><path d="M0 0H9V9Z"/>');

/** Steps that need pixels or an SVG parser, which only a page has. */
export function createPageSteps(driver: CanvasDriver, roll: Roll): Record<string, () => unknown> {
  const { canvas } = driver;
  const one = <T>(list: readonly T[]) => list[roll(list.length)]!;
  const point = () => [roll(380), roll(290)] as const;
  const takeTool = () => canvas.updateImageProcessTool(one(TOOLS), { size: 20, aberration: 40 });
  // Polls every 5 ms until the image process is unlocked, and also ends when there is no image
  // process any more. It has no time limit.
  const settle = async () => {
    while (canvas.imageProcess?.locking) await new Promise((resolve) => setTimeout(resolve, 5));
  };
  // Returns the id of the photo it selected, or undefined when there is none or another edit is
  // open. Callers use this as their permission to go on.
  const selectPhoto = () => {
    const photo = one(driver.records().filter(({ type }) => type === 'BITMAP'));
    if (!photo || canvas.modeManager.curSubEditMode) return undefined;
    canvas.selectSpecDisplays([photo.id]);
    return photo.id;
  };
  return {
    'edit a photo': async () => {
      if (!selectPhoto()) return;
      await canvas.processImage();
      if (canvas.imageProcess) takeTool();
    },
    'work on the photo': async () => {
      if (!canvas.imageProcess) return;
      if (roll(3) === 0) takeTool();
      driver
        .press(...point())
        .move(...point())
        .release();
      // Waits for the stroke before it may confirm the tool, and once more afterwards, so that the
      // next step does not meet a locked process.
      await settle();
      if (roll(3) === 0) canvas.confirmImageProcessTool();
      await settle();
    },
    'save the photo': () => canvas.saveImageProcess(true, { autoDestroyOriginal: true }),
    'trace a photo': async () => {
      if (!selectPhoto()) return;
      await canvas.setImageTracingMode();
      for (const color of LAYERS) canvas.addPathToContainer('M0,0H30V30H0Z', color, color);
    },
    'take or drop the tracing': () => {
      if (!canvas.imageTracing) return;
      // The picked method is called without its canvas, so all three have to work without a
      // receiver.
      one([canvas.saveImageTracing, canvas.confirmImageTracing, canvas.closeImageTracing])();
    },
    'separate the inks': async () => {
      const id = selectPhoto();
      const names = ['cyan', 'magenta', 'yellow', 'black'];
      if (id) await canvas.separateKSprite(id, 'cmyk', { colors: [...LAYERS, '#00ff00'], names });
    },
    'load a drawing': () => canvas.loadResToViewport('svg', { source: parseSvg(SHAPES) }),
    'replace by a drawing': async () => {
      const target = one(driver.records());
      const resArr = [{ sourceData: parseSvg(SHAPES) }];
      if (target) await canvas.replaceDisplayWithNewRes({ originIds: [target.id], resArr });
    },
    'fill a template': async () => {
      const target = one(driver.records());
      if (!target || canvas.modeManager.curSubEditMode) return;
      const item = { id: target.id, type: 'VECTOR', sourceData: { svg: SHAPE } } as const;
      await canvas.updateDynamicDisplay([item], { isNeedRecord: true });
    },
  };
}
