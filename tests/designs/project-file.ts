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

/** Draws a design and makes it the phone's open project, as the native screens leave it. */
export async function openProject<P extends Pen & { type: string }>(
  files: PhoneFiles,
  { mode, settings, ...drawing }: Project<P>,
  valuesFor: (pen: P) => object,
): Promise<void> {
  const displays = await drawDesign(drawing, async (id, pixels) => {
    await files.write(`export/${id}`, pixels);
    return `/AppData/export/${id}`;
  });
  const processed = drawing.shapes.map(({ id, pen, isIgnored: processIgnore }) => [
    id,
    { processingType: pen.type, processIgnore, data: { [pen.type]: valuesFor(pen) } },
  ]);
  const device = { mode, data: { [mode]: settings }, displays: asMap(processed) };
  const { canvasId } = PROJECT;
  const project = {
    canvasId: 'another',
    canvas: [{ id: canvasId, displays }],
    device: { data: asMap([[canvasId, device]]) },
  };
  await files.write(PROJECT.vyxPath, JSON.stringify(project));
}
