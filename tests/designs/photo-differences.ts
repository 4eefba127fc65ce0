/*
 * Draws random photos, repeats their steps on the canvas of a real page, and compares grey levels
 * at chosen points. The design is prepared here: cuts are added to the shapes first, then pictures
 * and probe points are made from them. The page then imports the records, applies masks, steps and
 * final cuts in that order, and returns the level at each probe. Back here, these are held against
 * what the geometry of the shape predicts.
 */
import type { Page } from 'playwright';
import type { KCanvas } from '@/canvas';
import type { Roll } from '@/canvas/testing/dice';
import type { DisplayPatch } from '@/canvas/vocab/display-json';
import { encodePng } from '@/sim/phone/kit/png';
import { componentOf, recordOf } from './draw-design';
import { levelAt, paintPhoto } from './photo';
import { boxAround, centreOf, chain, type Point, place, shift, turn } from './plane';
import { hasEdgeAt, probesOf } from './probes';
import { diceOf, outlinesOf, randomDrawing, type Shape } from './random-shapes';
import { ellipse, rectangle } from './shape-kinds';

declare global {
  /** The canvas of the editor's page. */
  var KCMG: { canvas: KCanvas };
}

/**
 * The picture is painted upright and whole, since the page itself applies the mask, the steps and
 * the cut later; painting them in would apply them twice. It is 300 pixels wide: a photo of 60 by
 * 40 mm gets 300 by 200 pixels and a scale of 0.2. Each axis has its own scale, so rounding the
 * pixel height does not change the size in millimetres.
 */
async function recordWithPicture(shape: Shape) {
  const upright = { ...shape, mask: undefined, cut: undefined, move: shift(0, 0) };
  const { pixels: data, ...size } = paintPhoto(upright, { x: 0, y: 0, ...shape }, 300 / shape.width);
  const png = await encodePng({ ...size, channels: 4, data });
  const scale = { x: shape.width / size.width, y: shape.height / size.height };
  const origin = { originWidth: size.width, originHeight: size.height, scale };
  const base64 = `data:image/png;base64,${png.toString('base64')}`;
  const record = { ...recordOf({ ...shape, fields: undefined }), ...origin, base64 };
  return shape.fields?.isInComponent ? componentOf(record) : record;
}

interface Cut {
  photo: string;
  record: DisplayPatch;
}

/** The shape that cuts a photo, as it is drawn above it. */
function maskRecords({ id, at: [x, y], mask }: Shape): Cut[] {
  // The mask is measured from the photo's corner: with the photo at (10, 20), a mask from left 5
  // and top 3 becomes a rectangle at (15, 23).
  if (!mask) return [];
  const { left, top, right, bottom } = mask;
  const size = { width: right - left, height: bottom - top };
  return [{ photo: id, record: { type: 'RECT', id: `${id}mask`, x: x + left, y: y + top, ...size } }];
}

/** Lets shapes cut some photos after all other steps. */
function cutInTheEnd(roll: Roll, shape: Shape): Cut[] {
  // A photo with a mask or in a component is left as it is, without using up a roll; of the
  // others, about half are cut.
  if (shape.mask || shape.fields?.isInComponent || roll(2)) return [];
  const box = boxAround(outlinesOf(shape).flat());
  const [width, height] = [0.6 * (box.right - box.left), 0.6 * (box.bottom - box.top)];
  const [angle, isRound] = [[0, 20, 90][roll(3)]!, roll(2) === 0];
  // The cutting shape turns around its corner, and covers the middle of the photo.
  const [ahead, down] = place(turn(angle, [0, 0]), [
    (width * (3 + roll(5))) / 10,
    (height * (3 + roll(5))) / 10,
  ]);
  // Going back from the middle of the box by the turned offset gives the corner. For a box 100 mm
  // wide the cutting shape is 60 mm wide, and the middle lies 18 to 42 mm along it.
  const [x, y] = centreOf(box);
  const at: Point = [x - ahead, y - down];
  const move = chain(shift(...at), turn(angle, at));
  shape.cut = (isRound ? ellipse : rectangle)(width, height).map((point) => place(move, point));
  const type = isRound ? 'CIRCLE' : 'RECT';
  const record = { type, id: `${shape.id}cut`, x: at[0], y: at[1], width, height, angle } as DisplayPatch;
  return [{ photo: shape.id, record }];
}

/** Describes where photos look different on the editor's page than they were drawn. */
export async function photoDifferences(page: Page, seed: number): Promise<string[]> {
  const without = ['lay in a grid', 'lay in a ring', 'hide'] as const;
  const roll = diceOf(seed);
  const { shapes, steps } = randomDrawing(roll, {
    bed: 200,
    pens: [{ draws: 'photo' }],
    without,
    hasMasks: true,
  });
  // This also sets the cut on the shapes, so it has to come before the probes are chosen and the
  // levels predicted.
  const cuts = shapes.flatMap((shape) => cutInTheEnd(roll, shape));
  const records = await Promise.all(shapes.map(recordWithPicture));
  // Points at an edge are dropped, as a tiny rounding there decides between two levels.
  const probes = Object.fromEntries(
    shapes.map((shape) => [shape.id, [...probesOf([shape])].filter((point) => !hasEdgeAt(point, [shape]))]),
  );
  const seen = await page.evaluate(
    async ({ records, masks, cuts, steps, probes }) => {
      const { canvas } = KCMG;
      // The page is shared between seeds, so the photos of the previous design have to go first.
      canvas.selectAll();
      canvas.removeSelected();
      canvas.importDisplayJSON(records as never);
      // After this call, all pictures are loaded.
      await canvas.getCanvasData();
      const cut = ({ photo, record }: (typeof masks)[0]) => {
        canvas.importDisplayJSON([record] as never);
        canvas.selectSpecDisplays([photo, record.id!]);
        canvas.selectedBuildAndStartEditMaskAction();
        canvas.endEditMaskAction();
      };
      // Masks come before the steps, so that they turn and stretch together with their photos.
      masks.forEach(cut);
      for (const step of steps) {
        canvas.selectSpecDisplays(step.ids);
        if (step.kind === 'turn') canvas.transformer.rotateSelected(step.degrees);
        else if (step.kind === 'mirror') canvas.flipSelected({ flipX: step.isX, flipY: step.isY });
        else if (step.kind === 'stretch') {
          // The canvas takes a new size rather than a factor: a group from 10 to 60 mm, stretched
          // by 1.5, is set to 75 mm.
          const { minX, minY, maxX, maxY } = canvas.transformer.worldGroupBounds;
          const [x, y] = step.factors;
          canvas.transformer.updateGroupSize(x * (maxX - minX), y * (maxY - minY), false);
        } else if (step.kind === 'take copies') {
          const copies = canvas.exportSelectedJSON({ texture: true });
          canvas.removeSelected();
          canvas.importDisplayJSON(copies);
          await canvas.getCanvasData();
        } else if (step.kind === 'undo and redo') {
          // Flipped, undone, redone and undone again, the photos should end as they began.
          canvas.flipSelected({ flipX: true, flipY: false });
          canvas.undo();
          canvas.redo();
          canvas.undo();
        }
        canvas.recordOperationLog(canvas.selected);
      }
      // These shapes were placed around the final outlines, so they fit only after the last step.
      cuts.forEach(cut);
      const photos = await canvas.getCanvasData({ excludeOutSide: false });
      const levels = photos.map(
        ({ id, rootComponentId, x, y, width, height, oWidth = 0, oHeight = 0, imgData, imageData }) => {
          // A photo that was cut may have no pixels left.
          const pixels = imgData ?? imageData?.data ?? [];
          // Turns millimetres into a pixel: with x at 10, a width of 50 mm and 500 columns, a left
          // of 22.05 falls in column 120. Outside the picture or where it is transparent, there is
          // no level. Red alone is enough, as the photos are grey.
          const levelOf = ([left, top]: readonly [number, number]) => {
            const column = Math.floor(((left - x) / width) * oWidth);
            const row = Math.floor(((top - y) / height) * oHeight);
            const isInside = column >= 0 && row >= 0 && column < oWidth && row < oHeight;
            const start = (row * oWidth + column) * 4;
            return isInside && pixels[start + 3] ? pixels[start] : undefined;
          };
          // A photo in a component is looked up by the component's id, as the probes are stored
          // under the id of the whole shape.
          const shape = rootComponentId || id;
          return [shape, probes[shape]!.map(levelOf)] as const;
        },
      );
      return Object.fromEntries(levels);
    },
    { records, masks: shapes.flatMap(maskRecords), cuts, steps, probes },
  );
  return shapes.flatMap((shape) => {
    const points = probes[shape.id]!;
    const levels = seen[shape.id];
    if (!levels) return [`${shape.id} is missing`];
    // Levels may differ by 2, so 120 matches 122 but not 123. A transparent point matches only
    // another transparent one. Only the first mismatch of a photo is reported.
    const wrong = points.findIndex((point, at) => {
      const [wanted, level] = [levelAt(shape, point), levels[at]];
      return wanted === undefined || level === undefined ? wanted !== level : Math.abs(wanted - level) > 2;
    });
    if (wrong < 0) return [];
    const wanted = levelAt(shape, points[wrong]!);
    return [`${shape.id} shows ${levels[wrong]} at ${points[wrong]} in place of ${wanted}`];
  });
}
