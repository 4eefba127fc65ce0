import type { KCanvas } from '@/canvas';
import { OPEN_PROJECT } from '@/main/packages/device/src/views/job-debug/open-project';
import { linkPhone } from './phone-link';

/** Makes the design the phone's open project, with what the machines' jobs are made from. Answers how many displays. */
export async function openInApp(canvas: KCanvas): Promise<number> {
  const { appDataPath, fileHelper } = await linkPhone();
  let pictures = 0;
  const displays = await canvas.getCanvasData({
    // A laser fills outlines line by line: it needs no pixels of them.
    vectorAsNoFill: true,
    excludeHidden: true,
    pathOptions: { keepCurve: true },
    async dataImageExport(pixels) {
      const path = `${appDataPath}/project/${++pictures}.rgba`;
      await fileHelper.writeData(path, pixels);
      return path;
    },
  });
  const project = { canvasId: canvas.id, canvas: [{ id: canvas.id, displays }] };
  await fileHelper.writeData(`${appDataPath}/${OPEN_PROJECT}`, JSON.stringify(project));
  return displays.length;
}
