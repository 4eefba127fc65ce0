import { createDesign } from '@/gcode/job/fake-platform';
import { OPEN_PROJECT } from '@/main/packages/device/src/views/job-debug/open-project';
import { QoApi } from '@/main/services/facade';
import type { SampleDesign } from './designs/design';

/** A map in the form in which project files store it. */
const asPairs = <T>(entries: Iterable<[string, T]>) => ({ dataType: 'Map', value: [...entries] });

/** Makes the design the phone's open project, as its canvas does with what the user draws. */
export async function openOnPhone({ title, mode, settings, items }: SampleDesign): Promise<void> {
  const { canvasData, deviceData } = createDesign(items);
  const displays = [];
  for (const { imgData, ...display } of canvasData) {
    const extraPath = imgData ? `${QoApi.appDataPath}/project/${display.id}.rgba` : undefined;
    if (extraPath) await QoApi.fileHelper.writeData(extraPath, imgData);
    displays.push({ ...display, extraPath });
  }
  const processing = { mode, data: { [mode]: settings }, displays: asPairs(deviceData.displays) };
  const project = {
    canvasId: title,
    canvas: [{ id: title, displays }],
    device: { data: asPairs([[title, processing]]) },
  };
  await QoApi.fileHelper.writeData(`${QoApi.appDataPath}/${OPEN_PROJECT}`, JSON.stringify(project));
}
