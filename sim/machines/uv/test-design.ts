import { APP_FOLDER, type PhoneFiles } from '@/sim/phone/files';

const star = 'M100 40L112 76L150 76L119 98L131 134L100 112L69 134L81 98L50 76L88 76Z';

/** Makes a design the phone's open project: a flat element, and one that is raised. */
export async function openUvDesign(
  { files }: { files: PhoneFiles },
  mode = 'UV_PRINT',
  settings: object = {},
): Promise<{ path: string; id: string }> {
  const id = 'plate';
  const elements = {
    star: { processingType: 'VECTOR_PRINT', customize: { inkMode: 'WC', 'inkLayer-1': 2 } },
    badge: { processingType: 'VECTOR_RELIEF_PRINT', customize: { inkMode: 'WC', printThickness: 0.2 } },
  };
  const displays = [
    { id: 'star', type: 'PATH', isFill: true, path: star, x: 50, y: 40, width: 100, height: 94, zOrder: 1 },
    {
      ...{ id: 'badge', type: 'PATH', path: 'M50 150L90 150L90 170L50 170Z', isFill: true },
      ...{ x: 50, y: 150, width: 40, height: 20, zOrder: 2 },
      fill: { visible: true, color: 0xd02040 },
    },
  ];
  const processed = Object.entries(elements).map(([name, { processingType, customize }]) => [
    name,
    { processingType, data: { [processingType]: { parameter: { customize } } } },
  ]);
  const entry = { mode, data: { [mode]: settings }, displays: { value: processed } };
  const path = `${APP_FOLDER}/vyxFile.vyx`;
  const project = { canvasId: id, canvas: [{ id, displays }], device: { data: { value: [[id, entry]] } } };
  await files.write(path, JSON.stringify(project));
  return { path, id };
}
