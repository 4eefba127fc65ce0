/*
 * Simulates how a UV print is prepared: it draws a canvas, adjusts the picture of the heights,
 * cuts layers into slices and estimates the print. The steps meet only in files: slicing follows a
 * description that lists the slices by name, and the print step looks for the files named by such
 * descriptions before it estimates anything. No state is kept between calls, so the caller has to
 * run them in the order in which the files depend on each other. Most expected problems come back
 * as an answer with code -1; the canvas renderer answers false instead.
 */
import { access, readFile } from 'node:fs/promises';
import { succeeds } from '@/common/timing';
import type { CanvasElement } from '@/gcode/job/types';
import { decodePng, encodePng } from '../kit/png';
import { drawDesign } from '../kit/print-picture';
import { inverted, type LayerOrder, slicesOf } from '../kit/slices';
import type { NativeService, PhoneContext } from '../service';

/**
 * Both folders are relative to the root that the slicing call receives.
 */
interface SliceOrder {
  input_dir: string;
  output_dir: string;
  layer_parameters: LayerOrder[];
}

interface WarpOrder {
  layer_parameters: [{ depth_name: string; output_name: string; invert_depth?: boolean }];
}

/**
 * One entry of a layer description. `imgName` names a single slice, and `repeat` says how many
 * times the estimate counts it.
 */
interface Layer {
  inkMode: string;
  repeat: number;
  imgName: string;
}

/**
 * `layerDes` is the path of the layer description, and `output_name` the folder with its slices.
 * Both are relative to the print's folder.
 */
interface Element {
  printPos: { width: number; height: number };
  reliefPara: { output_name: string; layerDes: string };
}

interface PrnParam {
  processingMode: string;
  public: { userConfigFilePath: string; workDesFileName: string; sku: number; onlyWorkDes: boolean };
  uv?: { elements: Element[] };
  dtf?: { elements: Element[]; syncInfo: { printNum: number } };
}

/**
 * The arguments arrive by position, so the texture values must keep their places although the
 * renderer skips them.
 */
type Render = [
  project: string,
  folder: string,
  scale: number,
  texturePath: string,
  textureColor: string,
  textureMode: number,
  canvasId: string,
  elementIds: string[],
];

interface PreviewOptions {
  canvas_id?: string;
  query: string[];
  scale: number;
  color: { name: string };
  depth: { name: string; external_src: string };
}

const SUCCESS = { code: 0, msg: '' };
const failed = (msg: string) => ({ code: -1, msg });

/** How much one pass prints, how long it takes, and how many bytes it has. */
const PASS_MM = 50;
const PASS_SECONDS = 4;
const PASS_SIZE = 4096;
/** The inks of the second head. */
const SECOND_HEAD = ['SW', 'HW', 'VR', 'VY'];

/** Draws, slices and estimates what the UV printer prints. */
export function uvPrintKit({ files }: PhoneContext): NativeService {
  const readJson = async <T>(path: string): Promise<T> =>
    JSON.parse(await readFile(files.onDisk(path), 'utf8'));
  const readPng = async (path: string) => decodePng(await readFile(files.onDisk(path)));
  const isThere = (path: string) => succeeds(access(files.onDisk(path)));

  // Without a canvas id the project's current canvas is drawn, and an empty list of ids selects
  // all its displays. The result is undefined if nothing is left to draw, which each caller turns
  // into its own kind of failure.
  async function draw(project: string, canvasId: string | undefined, ids: readonly string[], scale: number) {
    const { canvasId: current, canvas } = await readJson<{
      canvasId: string;
      canvas: { id: string; displays: CanvasElement[] }[];
    }>(project);
    const displays = canvas.find(({ id }) => id === (canvasId || current))?.displays ?? [];
    const wanted = displays.filter(({ id }) => ids.length === 0 || ids.includes(id));
    return wanted.length ? drawDesign(wanted, scale, (path) => files.onDisk(path)) : undefined;
  }

  /** One picture for each slice that the description names. */
  async function slice(root: string, order: SliceOrder): Promise<void> {
    const input = `${root}/${order.input_dir}`;
    // All layers of the order take their names from the front of this one list. If it has five
    // names and the first layer gives three slices, the second layer gets the fourth and fifth.
    const names = (await readJson<Layer[]>(`${input}/description.json`)).map(({ imgName }) => imgName);
    // Runs the layers strictly in turn; in parallel they would take each other's names.
    for (const layer of order.layer_parameters) {
      const depth = layer.depth_name ? await readPng(`${input}/${layer.depth_name}`) : undefined;
      const slices = slicesOf(layer, await readPng(`${input}/${layer.image_name}`), depth);
      for (const picture of slices) {
        const name = names.shift();
        // The description and the slices must match in number. Too many slices end here and too
        // few after the loop, in both cases with the files written so far left in place.
        if (!name) throw new Error('there are more slices than described');
        await files.write(`${root}/${order.output_dir}/${name}`, await encodePng(picture));
      }
    }
    if (names.length) throw new Error(`${names[0]} is described, but no slice`);
  }

  /** The first file that the printer needs but that is missing. */
  async function findMissing(folder: string, elements: readonly Element[], names: readonly string[]) {
    const layers = await Promise.all(
      elements.map(async ({ reliefPara: { layerDes, output_name } }) =>
        (await readJson<Layer[]>(`${folder}/${layerDes}`)).map(({ imgName }) => `${output_name}/${imgName}`),
      ),
    );
    // Looks at the given names first, then at the slices in the order of the elements, and stops
    // at the first gap. The answer is relative to `folder`, ready for a message.
    for (const name of [...names, ...layers.flat()]) if (!(await isThere(`${folder}/${name}`))) return name;
    return undefined;
  }

  return {
    renderVyxCanvases: async ([project, folder, scale, , , , canvasId, ids]: Render) => {
      const drawn = await draw(project, canvasId, ids, scale);
      if (!drawn) return false;
      const { picture, x, y, width, height } = drawn;
      await files.write(`${folder}/canvas.png`, await encodePng(picture));
      // The scale is worked out from the picture that was really drawn, not copied from the
      // request: 1000 pixels for a width of 250 give 4.
      const entry = {
        image_file: 'canvas.png',
        pixel_width: picture.width,
        pixel_height: picture.height,
        scale: picture.width / width,
        ...{ width, height, origin_x: x, origin_y: y },
      };
      // The reader gets a list even though there is just one canvas.
      await files.write(`${folder}/render_meta.json`, JSON.stringify([entry]));
      return true;
    },

    PV220ExportPreviewImgsSync: async ([project, folder, text]: [string, string, string]) => {
      // `text` is the JSON itself, unlike the other calls here, which get the path of a file.
      const { canvas_id, query, scale, color, depth }: PreviewOptions = JSON.parse(text);
      const drawn = await draw(project, canvas_id, query, scale);
      if (!drawn) return failed('there is nothing to draw');
      await files.write(`${folder}/${color.name}`, await encodePng(drawn.picture));
      // The heights come from a file that already exists and are copied byte for byte, without
      // decoding.
      const heights = await readFile(files.onDisk(depth.external_src));
      await files.write(`${folder}/${depth.name}`, heights);
      return { ...SUCCESS, depth: depth.name };
    },

    /** Inverts the heights. The other effects are only visible on the printer. */
    PV220warpDepthPngSync: async ([root, orders, output]: [string, string, string]) => {
      const [{ layer_parameters }] = await readJson<[WarpOrder]>(orders);
      const [{ depth_name, output_name, invert_depth }] = layer_parameters;
      if (!(await isThere(`${root}/${depth_name}`))) return failed('the picture of the heights is missing');
      const depth = await readPng(`${root}/${depth_name}`);
      if (invert_depth) await files.write(`${output}/${output_name}`, await encodePng(inverted(depth)));
      return SUCCESS;
    },

    SlicePV220ProSync: async ([root, orders]: [string, string, string]) => {
      // Turns whatever `slice` throws, such as a mismatch with the description or an unreadable
      // picture, into a failure answer. Orders before the failing one keep their slices.
      try {
        for (const order of await readJson<SliceOrder[]>(orders)) await slice(root, order);
        return SUCCESS;
      } catch (error) {
        return failed(String(error));
      }
    },

    generateUVPrnSync: async ([folder, output, config]: [string, string, string]) => {
      const { public: common, uv, dtf }: PrnParam = await readJson(`${folder}/${config}`);
      // If both kinds are present, the elements of `uv` are used.
      const elements = uv?.elements ?? dtf?.elements ?? [];
      if (!elements.length) return failed('there is nothing to print');
      // Has to pass before the estimate is written, so a print with missing files leaves no work
      // description behind.
      const missing = await findMissing(folder, elements, [common.userConfigFilePath]);
      if (missing) return failed(`${missing} is missing`);
      let passes = 0;
      const inks = new Set<string>();
      for (const { printPos, reliefPara } of elements) {
        const layers = await readJson<Layer[]>(`${folder}/${reliefPara.layerDes}`);
        const slices = layers.reduce((sum, { repeat }) => sum + repeat, 0);
        // Each slice needs all the passes that the height takes. Two layers with repeats 1 and 2
        // make 3 slices; at a height of 120 mm each takes 3 passes, so the element adds 9 passes,
        // or 36 seconds.
        passes += slices * Math.max(1, Math.ceil(printPos.height / PASS_MM));
        for (const { inkMode } of layers) inks.add(inkMode);
      }
      // The head type is 2 for any `dtf` print, whatever its inks. Otherwise it is 0 as soon as
      // one layer of any element uses an ink of the second head, and 1 if none does.
      const work = {
        estimateTime: passes * PASS_SECONDS,
        totalPdFileNum: passes,
        totalPdFileSize: passes * PASS_SIZE,
        headType: dtf ? 2 : SECOND_HEAD.some((ink) => inks.has(ink)) ? 0 : 1,
      };
      await files.write(`${folder}/${common.workDesFileName}`, JSON.stringify(work));
      // The work description is written either way; print data follows only for a real print. Its
      // size is that of one pass, not `totalPdFileSize`.
      if (!common.onlyWorkDes) await files.write(output, new Uint8Array(PASS_SIZE));
      return SUCCESS;
    },
  };
}
