import { buildDisplays } from '../core/build-displays';
import type { CanvasContext } from '../core/canvas-context';
import { byOrder } from '../core/display-order';
import type { Display } from '../displays/display';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import { putOnTop } from './replace-displays';

interface ShapeMatchData {
  displaysJSON: DisplayJSON[];
  /** The middle of the selection, and the pixels of what lies below the design. */
  options: { x: number; y: number; bitmap: Uint8ClampedArray; w: number; h: number };
}

interface Renderer {
  getDisplayRenderData?(display: object, scale: number): { imageData: ImageData } | undefined;
}

/** What a host needs to find the selected shape on the photo of the bed. */
export function shapeMatchData({
  scene,
  selection,
  view,
}: CanvasContext): ShapeMatchData | Record<string, never> {
  if (selection.displays.length === 0) return {};
  const painted = (scene.canvasAction as Renderer).getDisplayRenderData?.(view.bgLayer, 1);
  if (!painted) return {};
  const { data: bitmap, width: w, height: h } = painted.imageData;
  const displaysJSON = selection.displays.map((display) => scene.record(display, { texture: true }));
  return { displaysJSON, options: { ...selection.transformer.worldGroupBoundsCenter, bitmap, w, h } };
}

/** Adds the shapes that were found, on top of the design. Each item is one display or several. */
export function addShapeMatches(
  context: CanvasContext,
  items: readonly (DisplayPatch | DisplayPatch[])[] = [],
  { needEmit = true, needRecord = true } = {},
): DisplayJSON[][] {
  if (items.length === 0) return [];
  const { changes, scene } = context;
  const built = items.map((item) =>
    buildDisplays(context, { displayJSONs: [item].flat(), createNewID: true }),
  );
  const displays: Display[] = built.flat();
  changes.run({ type: 'add', displays, needRecord }, () => {
    // Sorted first, as the selection isn't in the order of the layers.
    const ordered = built.flatMap((group) => [...group].sort(byOrder));
    for (const [index, display] of ordered.entries()) display.zOrder = index;
    putOnTop(scene, displays);
    scene.add(displays, { autoSelected: false, ignoreUpdateZOrder: true, needEmit });
    scene.renumber();
  });
  return built.map((group) => group.map((display) => scene.record(display)));
}
