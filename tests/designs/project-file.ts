import type { CanvasDeviceData, CanvasElement, ParameterSet } from '@/gcode/job/types';
import type { PhoneFiles } from '@/sim/phone/files';
import { drawDesign } from './draw-design';
import type { Drawing, Pen } from './random-shapes';

/** Where the phone keeps the open project, and the design's canvas in it. */
export const PROJECT = { vyxPath: '/AppData/vyxFile.vyx', canvasId: 'design' };

interface Project<P extends Pen> extends Drawing<P> {
  mode: string;
  settings: object;
}

const asMap = (entries: unknown[]) => ({ dataType: 'Map', value: entries });

/** Draws a design, and answers what a canvas and its page know of it. */
export async function drawProject<P extends Pen & { type: string }>(
  files: PhoneFiles,
  { mode, settings, ...drawing }: Project<P>,
  valuesFor: (pen: P) => ParameterSet,
): Promise<{ displays: CanvasElement[]; device: CanvasDeviceData }> {
  const displays = await drawDesign(drawing, async (id, pixels) => {
    await files.write(`export/${id}`, pixels);
    return `/AppData/export/${id}`;
  });
  const processed = drawing.shapes.map(
    ({ id, pen, isIgnored: processIgnore }) =>
      [id, { processingType: pen.type, processIgnore, data: { [pen.type]: valuesFor(pen) } }] as const,
  );
  const device = { mode, data: { [mode]: { ...settings } }, displays: new Map(processed) };
  return { displays, device };
}

/** Makes a design the phone's open project, as the native screens leave it. They may show another of its canvases. */
export async function openProject<P extends Pen & { type: string }>(
  files: PhoneFiles,
  design: Project<P>,
  valuesFor: (pen: P) => ParameterSet,
  shownCanvas = 'another',
): Promise<void> {
  const { displays, device } = await drawProject(files, design, valuesFor);
  const { canvasId } = PROJECT;
  const stored = { ...device, displays: asMap([...device.displays]) };
  const project = {
    canvasId: shownCanvas,
    canvas: [{ id: canvasId, displays }],
    device: { data: asMap([[canvasId, stored]]) },
  };
  await files.write(PROJECT.vyxPath, JSON.stringify(project));
}
