import type { CanvasDeviceData, CanvasElement, ParameterSet } from '@/gcode/job/types';
import type { PhoneFiles } from '@/sim/phone/files';
import { drawDesign } from './draw-design';
import type { Drawing, Pen, Shape } from './random-shapes';

/** Where the phone keeps the open project, and the design's canvas in it. */
export const PROJECT = { vyxPath: '/AppData/vyxFile.vyx', canvasId: 'design' };

interface Project<P extends Pen> extends Drawing<P> {
  mode: string;
  settings: object;
}

const asMap = (entries: unknown[]) => ({ dataType: 'Map', value: entries });

/** Draws a design, and answers its data for a canvas and its page. */
export async function drawProject<P extends Pen & { type: string }>(
  files: PhoneFiles,
  { mode, settings, ...drawing }: Project<P>,
  valuesFor: (pen: P) => ParameterSet,
): Promise<{ displays: CanvasElement[]; device: CanvasDeviceData }> {
  const displays = await drawDesign(drawing, async (id, pixels) => {
    await files.write(`export/${id}`, pixels);
    return `/AppData/export/${id}`;
  });
  /** The values of a component's parts are stored under their processes, or under the component itself. */
  const keysOf = ({ id, photo, isFill }: Shape): string[] => {
    const processes = displays.filter((part) => part.rootComponentId === id).map((part) => part.processId);
    return processes.length > 0 && (photo || isFill) ? [...new Set(processes.map(String))] : [id];
  };
  const processed = drawing.shapes.flatMap((shape) => {
    const { pen, leftOut } = shape;
    const data = { [pen.type]: valuesFor(pen) };
    const values = { processingType: pen.type, processIgnore: leftOut === 'ignored', data };
    return keysOf(shape).map((key) => [key, values] as const);
  });
  const device = { mode, data: { [mode]: { ...settings } }, displays: new Map(processed) };
  return { displays, device };
}

/** Makes a design the phone's open project, as the native screens leave it. They may show another of its canvases. */
export async function openProject<P extends Pen & { type: string }>(
  files: PhoneFiles,
  design: Project<P>,
  valuesFor: (pen: P) => ParameterSet,
  shownCanvas?: string,
): Promise<void> {
  const { displays, device } = await drawProject(files, design, valuesFor);
  await writeProject(files, displays, device, shownCanvas);
}

export async function writeProject(
  files: PhoneFiles,
  displays: readonly CanvasElement[],
  device: CanvasDeviceData,
  shownCanvas = 'another',
): Promise<void> {
  const { canvasId } = PROJECT;
  const stored = { ...device, displays: asMap([...device.displays]) };
  const project = {
    canvasId: shownCanvas,
    canvas: [{ id: canvasId, displays }],
    device: { data: asMap([[canvasId, stored]]) },
  };
  await files.write(PROJECT.vyxPath, JSON.stringify(project));
}
