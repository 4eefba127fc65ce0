/*
 * Replays a random design on a canvas that needs no browser, and answers either the elements for a
 * job or the saved project. The shapes are loaded as records first, then the steps are taken one
 * by one on the current selection. Steps name shapes, but the canvas replaces displays as it
 * copies, converts or unites them, so a map from display ids to shape ids is kept up to date
 * throughout. For a job, that map leads each exported element back to its shape, and photos get
 * their pixels afterwards. Fonts have to be loaded before a design with texts is drawn.
 */
import { boolOp } from '@/canvas/geometry/bool-op';
import { CanvasJsonAdapter } from '@/canvas/io/project/json-adapter';
import { CanvasDriver } from '@/canvas/testing/driver';
import { createTestFonts } from '@/canvas/testing/fonts';
import { TextLayout } from '@/canvas/text/text-layout';
import type { DisplayPatch } from '@/canvas/vocab/display-json';
import type { CanvasElement } from '@/gcode/job/types';
import { paintPhoto } from './photo';
import type { Point } from './plane';
import { copyId, type Drawing, type Shape, type Step } from './random-shapes';

/** The resolution in which the phone stores a photo that was turned. */
const PIXELS_PER_MM = 10;

/** Loads the fonts once, so that texts can be drawn without waiting. */
export async function loadFonts(): Promise<void> {
  const fonts = createTestFonts();
  fonts.install();
  await fonts.load('Zoe HELLO AVATAR g8& B');
}

/** Stands in for a picture, as none can be drawn here. */
export const pictureOf = (id: string) => `data:image/png;base64,${btoa(id)}`;

/** A shape as a record for the canvas, at the place where it is drawn first. */
export function recordOf({
  id,
  kind,
  at: [x, y],
  width,
  height,
  lines,
  text,
  isFill,
  fillRule,
  colour,
  layer,
  fields,
}: Shape): DisplayPatch {
  const fill = { paintType: 'color' as const, visible: isFill, color: colour, alpha: 1 };
  const common = { id, type: kind, x, y, isFill, lockRatio: false, fill, layerTag: layer, layerColor: layer };
  switch (kind) {
    case 'PATH':
      // Each line becomes a closed contour of one path: the points [0,0], [10,0], [10,5] give
      // M0,0L10,0L10,5Z. The fill rule decides which contours are holes.
      return { ...common, fillRule, dPath: lines.map((line) => `M${line.map(String).join('L')}Z`).join('') };
    case 'TEXT':
      return {
        ...common,
        text,
        style: { fontFamily: 'Noto', fontSubfamily: 'Regular', fontSize: 72, ...fields },
      };
    case 'COMPONENT':
      // The offsets in the fields count from the place of the shape: with x 20 and offsetX 5, the
      // component lies at 25.
      return {
        ...common,
        ...fields,
        ...{ offsetX: x + Number(fields!.offsetX), offsetY: y + Number(fields!.offsetY) },
        template: paintParts(fields!.template as DisplayPatch[], fill),
      };
    case 'BITMAP': {
      // The picture counts as 100 by 100, so the size in mm is reached by scaling: a width of 50
      // gives a scale of 0.5.
      const size = { originWidth: 100, originHeight: 100, scale: { x: width / 100, y: height / 100 } };
      // A photo with a visible fill would be painted over.
      const paint = { fill: { ...fill, visible: false }, base64: pictureOf(id) };
      const photo = { ...common, ...size, ...paint };
      return fields?.isInComponent ? componentOf(photo) : photo;
    }
    default:
      // Fields replace the width and height altogether, so a kind that has fields must bring its
      // own size in them.
      return { ...common, ...(fields ?? { width, height }) };
  }
}

/**
 * Goes down through nested templates and paints only the innermost parts. A part that has a
 * template keeps its own attributes.
 */
const paintParts = (parts: readonly DisplayPatch[], fill: object): DisplayPatch[] =>
  parts.map(({ template, ...part }) =>
    template ? { ...part, template: paintParts(template as DisplayPatch[], fill) } : { ...part, fill },
  );

/** Wraps a display in a component that contains nothing else. */
export function componentOf(display: DisplayPatch): DisplayPatch {
  // The place moves from the display to the component, and the part lies at its origin. The
  // component also takes over the id, so that the shape is still found by it, and the part gets
  // another.
  const { x, y, ...part } = display;
  const { id, lockRatio, layerTag, layerColor } = part;
  const template = [{ ...part, id: 'part', offsetX: 0, offsetY: 0 }];
  return {
    type: 'COMPONENT',
    id,
    lockRatio,
    layerTag,
    layerColor,
    offsetX: x,
    offsetY: y,
    props: {},
    template,
  };
}

/** Stretches the selection like the fields for width and height. */
function stretchSelected({ transformer }: CanvasDriver['canvas'], [x, y]: Point): void {
  // The transformer expects a size, not a factor: a selection from 10 to 30 that is stretched by
  // 1.5 becomes 30 wide.
  const { minX, minY, maxX, maxY } = transformer.worldGroupBounds;
  transformer.updateGroupSize(x * (maxX - minX), y * (maxY - minY), false);
}

/** Draws like a user. The display of a shape may get another id. */
class Drawer {
  /**
   * Goes on counting when the project is opened in a new canvas, so that a new display doesn't get
   * an id that is already in the map.
   */
  private lastId = 0;
  driver = this.openCanvas();
  /** The ids of the shapes, by the ids of their displays. */
  readonly shapeIds = new Map<string, string>();

  constructor(shapes: readonly Shape[]) {
    // Copies are left out because they only come into being when a step lays them out. The numeric
    // order puts 2 before 10, and filtering first keeps the caller's list from being sorted.
    const drawn = shapes
      .filter(({ isCopy }) => !isCopy)
      .sort((one, other) => one.id.localeCompare(other.id, 'en', { numeric: true }));
    for (const { id } of drawn) this.shapeIds.set(id, id);
    this.driver.load(drawn.map(recordOf)).frame();
  }

  private openCanvas(): CanvasDriver {
    return new CanvasDriver({}, () => `display${++this.lastId}`);
  }

  take(step: Step): void {
    const { canvas } = this.driver;
    // A step names shapes, so their present display ids are looked up. This has to happen before
    // the step, which may replace them.
    const ids: string[] = [...this.shapeIds].flatMap(([id, shape]) => (step.ids.includes(shape) ? [id] : []));
    canvas.selectSpecDisplays(ids);
    // Hiding a whole layer is checked before hiding the selection, as both have the same kind.
    if (step.kind === 'turn') this.transform(() => canvas.transformer.rotateSelected(step.degrees));
    else if (step.kind === 'mirror') canvas.flipSelected({ flipX: step.isX, flipY: step.isY });
    else if (step.kind === 'stretch') this.transform(() => stretchSelected(canvas, step.factors));
    else if (step.kind === 'group') canvas.createGroup();
    else if (step.kind === 'bring to the front') canvas.changeSelectedLayer('TOP');
    else if (step.kind === 'send to the back') canvas.changeSelectedLayer('END');
    else if (step.kind === 'hide' && step.layer) this.hideLayer(step.layer);
    else if (step.kind === 'hide') canvas.toggleVisibleState();
    else if (step.kind === 'lock') canvas.toggleLockState();
    else if (step.kind === 'lay in a grid' || step.kind === 'lay in a ring') this.layOut(step);
    else if (step.kind === 'take copies') this.takeCopies(ids);
    else if (step.kind === 'make paths') this.makePaths(ids);
    else if (step.kind === 'unite') this.unite(step);
    else if (step.kind === 'ungroup') canvas.breakGroup();
    else if (step.kind === 'look inside') this.lookInside(ids);
    else if (step.kind === 'type the same numbers') this.typeSameNumbers();
    else if (step.kind === 'save and open') this.saveAndOpen();
    else this.undoAndRedo();
    this.driver.frame();
  }

  /** The transformer doesn't record its changes: its caller has to. */
  private transform(change: () => void): void {
    const { canvas } = this.driver;
    change();
    canvas.recordOperationLog(canvas.selected);
  }

  private hideLayer(layerTag: string): void {
    const { canvas } = this.driver;
    const displays = canvas.getViewportDisplayObjects().filter((display) => display.layerTag === layerTag);
    const layerAttributes = { layerTag, visible: false };
    canvas.updateDisplayObjectsAttributes({ layerAttributes }, { displayObjectsQuery: displays });
  }

  /**
   * The two ids must differ, since the old entry is deleted after the new one is set.
   */
  private rename(from: string, to: string): void {
    this.shapeIds.set(to, this.shapeIds.get(from)!);
    this.shapeIds.delete(from);
  }

  private takeCopies(ids: string[]): void {
    const { canvas } = this.driver;
    // The records are taken while the originals still exist. They are selected again after
    // pasting, so that the originals are removed and not the copies.
    const records = canvas.exportSelectedJSON({ texture: true });
    const copies = canvas.importCopyPasteData(records);
    canvas.selectSpecDisplays(ids);
    canvas.removeSelected();
    // A copy belongs to the record at the same position, whose order needn't be that of the given
    // ids.
    for (const [at, { id }] of copies.entries()) this.rename(records[at]!.id, id);
  }

  private layOut(step: Extract<Step, { kind: `lay in a ${string}` }>): void {
    const { canvas } = this.driver;
    // The order of the selection is noted before anything is created, as the copies are assigned
    // by it below.
    const sources = canvas.selected.map(({ id }) => id);
    if (step.kind === 'lay in a grid') {
      const { columns: colNum, rows: rowNum, gap } = step;
      const grid = { colNum, rowNum, colSpace: gap, rowSpace: gap };
      canvas.batchCreateOnTemp('createLinerArrays', grid);
    } else {
      const { minX, minY, maxX, maxY } = canvas.transformer.worldGroupBounds;
      const { copies, degrees, isTurned: rotateSelf, off } = step;
      // The ring turns around the middle of the selection, moved by the step's distance: from 10
      // to 30 with 5 gives 25.
      const centre = { x: (minX + maxX) / 2 + off[0], y: (minY + maxY) / 2 + off[1] };
      canvas.batchCreateOnTemp('createRadialArrays', {
        ...centre,
        copies,
        start: 0,
        step: degrees,
        rotateSelf,
      });
    }
    const copies = canvas.finishBatchCreate(false).res;
    const shapes = sources.map((id) => this.shapeIds.get(id)!);
    // The old ids go first, so that a copy which keeps the id of its source isn't lost from the
    // map.
    for (const id of sources) this.shapeIds.delete(id);
    for (const [at, { id }] of copies.entries()) {
      // The results come copy by copy, with all shapes in each: of two shapes, the result at 5 is
      // copy 2 of the second shape.
      const copy = Math.floor(at / shapes.length);
      this.shapeIds.set(id, copyId(shapes[at % shapes.length]!, copy, step));
    }
  }

  private makePaths(ids: readonly string[]): void {
    const { canvas } = this.driver;
    for (const id of ids) {
      // The displays are converted one at a time, so that it is clear which paths came from which
      // shape. If nothing was converted, the old id stays in the map.
      const paths = canvas.toPath([id])?.map((path) => path.id) ?? [];
      // A component with areas has become several paths.
      const whole =
        paths.length > 1 ? canvas.makeCompoundPath(paths, { json: { lockRatio: false } })!.id : paths[0];
      if (whole) this.rename(id, whole);
    }
  }

  private unite({ op, result }: Extract<Step, { kind: 'unite' }>): void {
    const { canvas } = this.driver;
    if (op === 'compound path') {
      // Later steps find the result by its own shape id. The entries of the united shapes stay in
      // the map.
      this.shapeIds.set(canvas.makeCompoundPath('selected', { json: { lockRatio: false } })!.id, result.id);
      return;
    }
    // For the other operations the canvas only supplies the outlines: the new path is computed
    // apart from it and then handed back to be drawn.
    const info = canvas.getBoolEleInfo(op, undefined, { mode: 'skia' });
    this.shapeIds.set(canvas.drawBoolResult(op, boolOp(info.skiaData!).dPath, info)!.id, result.id);
  }

  private lookInside(ids: readonly string[]): void {
    const { canvas } = this.driver;
    const known = canvas.getViewportDisplayObjects().filter((display) => ids.includes(display.id));
    // Opens the editor that fits the type and leaves it again without a change. Pictures have none
    // here, so they only get the Esc.
    for (const { id, type } of known) {
      if (type === 'TEXT') canvas.updateSubEditMode('TEXT_EDIT', { target: id });
      else if (type === 'COMPONENT') canvas.updateSubEditMode('COMPONENT_EDIT', { target: id });
      else if (type === 'PATH') canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: id });
      else if (type !== 'BITMAP') canvas.updateSubEditMode('VECTOR_EDITOR', { display: id });
      canvas.onEsc();
    }
  }

  private typeSameNumbers(): void {
    const { canvas } = this.driver;
    // All numbers are read before the first is typed, so a field that changes another can't pass
    // its error on.
    const { x, y, width, height, angle } = canvas.getSelectedData().groupJSON;
    for (const attributes of [{ x }, { y }, { width }, { height }, { angle }])
      canvas.updateSelectedAttributes(attributes);
  }

  private saveAndOpen(): void {
    const { canvas } = this.driver;
    // The older format has no components: they fall apart.
    const isOlder = !canvas.getViewportDisplayObjects().some(({ type }) => type === 'COMPONENT');
    // Going through text drops whatever a file couldn't hold, such as undefined values and shared
    // objects.
    const project = JSON.parse(
      JSON.stringify(canvas.exportCanvasProjectJSON({ version: isOlder ? '1.x' : '' })),
    );
    this.driver.destroy();
    this.driver = this.openCanvas();
    // The result isn't used: the import below reads the same project object, so this has to come
    // first.
    CanvasJsonAdapter.checkAndPreprocessDisplays(
      [project],
      undefined,
      TextLayout,
      undefined,
      project.extendInfo.version,
    );
    this.driver.canvas.importCanvasProjectJSON(project);
  }

  /** Undoes and redoes changes, also the step before them. */
  private undoAndRedo(): void {
    const { canvas } = this.driver;
    // Makes two changes of its own, a turn and a flip. Three undos therefore also reach the step
    // before, three redos bring everything back, and the last two undos take away only the flip
    // and the turn. This counts on each change being a single entry in the log.
    this.transform(() => canvas.transformer.rotateSelected(33));
    canvas.flipSelected({ flipX: true, flipY: false });
    for (const _ of [1, 2, 3]) canvas.undo();
    for (const _ of [1, 2, 3]) canvas.redo();
    for (const _ of [1, 2]) canvas.undo();
  }
}

/** Draws the design as a user does, and answers what jobs are made from, from the bottom up. */
export async function drawDesign(
  { shapes, steps }: Drawing,
  savePixels: (id: string, pixels: Uint8Array) => Promise<string>,
): Promise<CanvasElement[]> {
  const drawer = new Drawer(shapes);
  for (const step of steps) drawer.take(step);
  const displays = (await drawer.driver.canvas.getCanvasData({
    ...{ vectorAsNoFill: true, excludeOutSide: false, pathOptions: { keepCurve: true } },
    // Without a browser there are no pixels.
    ...{ imageData: false, trimImage: false },
  })) as unknown as CanvasElement[];
  drawer.driver.destroy();
  for (const display of displays) {
    const { rootComponentId } = display;
    // Parts of a component are exported one by one, and only the id of their root component is in
    // the map.
    const shapeId = drawer.shapeIds.get(String(rootComponentId || display.id))!;
    const shape = shapes.find(({ id }) => id === shapeId)!;
    // A part keeps its own id and refers to the shape by its root. Whether it is visible is taken
    // from the design.
    if (!rootComponentId) display.id = shapeId;
    else Object.assign(display, { rootComponentId: shapeId, visible: shape.leftOut !== 'hidden' });
    // Compares with undefined because 0 is a height too.
    if (shape.materialHeight !== undefined)
      display.stroke = { ...display.stroke, customZ: shape.materialHeight };
    if (!shape.photo) continue;
    const { pixels, width, height } = paintPhoto(shape, display, PIXELS_PER_MM);
    // The photo is painted for the place where the display ended up, so its size in pixels is only
    // known now.
    Object.assign(display, { oWidth: width, oHeight: height, extraPath: await savePixels(shape.id, pixels) });
  }
  return displays;
}

/** Draws the design as a user does, and answers the project that is saved. */
export function drawAndSave({ shapes, steps }: Drawing) {
  // Unlike in a job, the displays keep the ids that the canvas gave them. A photo can still be
  // found by its picture, which is made from the shape's id.
  const drawer = new Drawer(shapes);
  for (const step of steps) drawer.take(step);
  const project = drawer.driver.canvas.exportCanvasProjectJSON();
  drawer.driver.destroy();
  return project;
}
