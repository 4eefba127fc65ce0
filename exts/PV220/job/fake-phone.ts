/*
 * Stands in for a phone's file system and its drawing kit, so that exports can run without a
 * device. MemoryFiles keeps every file as a blob in one map, and a folder exists only as the
 * beginning of a path. The kit from createDrawingKit draws coloured boxes and leaves its pictures
 * and JSON in the same MemoryFiles, where the next step reads them. exportedProject builds the
 * nested answer that tells how the displays are processed.
 */
import { writePicture } from '@/canvas/displays/bitmap/image-conversion';
import type { PlainRecord } from '@/common/records';
import type { PrintKit } from '../../printer-core/phone';
import type { CanvasDisplay } from './canvas-helper';
import { newCanvas } from './print-images';

/** Files that only a test sees, by their full paths. */
export class MemoryFiles {
  /**
   * The only state of the class. Tests may look into it directly.
   */
  readonly contents = new Map<string, Blob>();

  /**
   * The slash keeps a neighbour out: "/app/job" finds "/app/job/a.png" but not "/app/job2/a.png".
   */
  private below = (folder: string) =>
    [...this.contents.keys()].filter((path) => path.startsWith(`${folder}/`));
  /**
   * A folder without files doesn't exist here, as nothing records it.
   */
  exists = async (path: string) => this.contents.has(path) || this.below(path).length > 0;
  /**
   * Joined paths may hold double slashes, so these are reduced before the path becomes a key. The
   * readers look up a path just as it is given.
   */
  write = async (path: string, content: Blob | string) =>
    this.contents.set(path.replaceAll(/\/+/g, '/'), new Blob([content]));
  writeJSON = (path: string, value: unknown) => this.write(path, JSON.stringify(value));
  read2Blob = async (path: string) => {
    const content = this.contents.get(path);
    if (!content) throw new Error(`no file ${path}`);
    return content;
  };
  getFileSize = async (path: string) => (await this.read2Blob(path)).size;
  read2Buffer = async (path: string) => (await this.read2Blob(path)).arrayBuffer();
  read2JSON = async (path: string) => JSON.parse(await (await this.read2Blob(path)).text());
  /**
   * Gives the direct children by name, each once: with "/a/b.png", "/a/c/1" and "/a/c/2", the
   * folder "/a" lists "b.png" and "c".
   */
  readdirSync = async (folder: string) => [
    ...new Set(this.below(folder).map((path) => path.slice(folder.length + 1).split('/')[0]!)),
  ];
  /**
   * Removes a file or a whole folder, and does nothing for a path that isn't there.
   */
  removeSync = async (path: string) => {
    for (const each of [path, ...this.below(path)]) this.contents.delete(each);
  };
  /**
   * An emptied folder leaves nothing behind, so both are the same. Fields are set in order, so
   * this must stay below removeSync.
   */
  emptyDirSync = this.removeSync;
  copy = async (source: string, target: string) => this.write(target, await this.read2Blob(source));
  rename = async (source: string, target: string) => {
    // A folder is no key of the map, and reading it would throw, so only paths with contents are
    // moved.
    for (const path of [source, ...this.below(source)].filter((each) => this.contents.has(each))) {
      // When "/a" becomes "/b", "/a/c.png" keeps its rest "/c.png" and ends as "/b/c.png".
      await this.copy(path, target + path.slice(source.length));
      this.contents.delete(path);
    }
  };
}

/**
 * The place and size are in the unit that the kit multiplies by its scale to get pixels.
 */
export interface FakeDisplay extends CanvasDisplay {
  x: number;
  y: number;
  width: number;
  height: number;
  /** A CSS colour. */
  fill?: string;
}

/** Draws each display as a box, and answers as the phone's kit does. */
export function createDrawingKit(files: MemoryFiles, displays: readonly FakeDisplay[]) {
  async function draw(ids: readonly string[], scale: number) {
    // No ids means all displays. At least one must match, or the minimum and maximum below are
    // infinite.
    const shown = displays.filter(({ id }) => !ids.length || ids.includes(id));
    const [x, y] = [Math.min(...shown.map((box) => box.x)), Math.min(...shown.map((box) => box.y))];
    // The frame just encloses the boxes: one at x 10 with width 20 and one at x 40 with width 10
    // give x 10 and width 40, which is 80 pixels at scale 2.
    const width = Math.max(...shown.map((box) => box.x + box.width)) - x;
    const height = Math.max(...shown.map((box) => box.y + box.height)) - y;
    const { canvas, context } = newCanvas(width * scale, height * scale);
    // Later displays are painted over earlier ones. Subtracting the corner of the frame moves the
    // first box to the edge of the canvas.
    for (const box of shown) {
      context.fillStyle = box.fill ?? 'red';
      context.fillRect((box.x - x) * scale, (box.y - y) * scale, box.width * scale, box.height * scale);
    }
    return { canvas, x, y, width, height };
  }
  const kit: Partial<PrintKit> = {
    parseVyx2CanvasData: ({ canvasDataPath }) => files.writeJSON(canvasDataPath, displays),
    async renderVyxCanvases({ outputDir, canvasId, elementIds, scale }) {
      // The project's active canvas is another one.
      if (!canvasId) return false;
      const { canvas, x, y, width, height } = await draw(elementIds, scale);
      await files.write(`${outputDir}/canvas.png`, await writePicture(canvas));
      // The size is told twice, in pixels and in the unit of the displays, and the scale links the
      // two.
      const size = { pixel_width: canvas.width, pixel_height: canvas.height, width, height };
      const entry = { image_file: 'canvas.png', ...size, scale, origin_x: x, origin_y: y };
      await files.writeJSON(`${outputDir}/render_meta.json`, [entry]);
      return true;
    },
    async slicePV220ProSync({ json, dst }) {
      // Each job in the list names its own folders. A layer of its description yields one file of
      // the same name, holding plain text and no picture.
      for (const { input_dir, output_dir } of await files.read2JSON(json)) {
        const layers: { imgName: string }[] = await files.read2JSON(`${dst}${input_dir}/description.json`);
        for (const { imgName } of layers) await files.write(`${dst}${output_dir}/${imgName}`, 'slice');
      }
      return { code: 0 };
    },
    async exportPrintImg({ outputDir, optConfig }) {
      const { query, objShot } = await files.read2JSON(optConfig);
      // The query "all" turns into an empty list, which `draw` takes as every display.
      const { canvas, ...box } = await draw(query === 'all' ? [] : query, objShot.scaleNum);
      const names = { rawColor: 'preLook.png', thumb: 'preLook.thumb.png', whiteLayer: 'whiteLayer.png' };
      // All three names get the same picture, so the white layer is here no mask of its own.
      for (const name of Object.values(names))
        await files.write(`${outputDir}/${name}`, await writePicture(canvas));
      // The inner data is JSON text within the answer, so a caller has to parse it once more.
      return { code: 0, data: { data: JSON.stringify({ ...names, ...box }) } };
    },
    async generateUVPrnSync({ input }) {
      // Fixed values, whatever the input is, so tests can expect them exactly.
      const work = { estimateTime: 90, totalPdFileNum: 3, totalPdFileSize: 4096, headType: 1 };
      await files.writeJSON(`${input}/workDes.json`, work);
      await files.write(`${input}/gcode.txt`, '');
      return { code: 0 };
    },
  };
  return kit;
}

/** The answer of the native screens about how the displays are processed. */
export const exportedProject = (
  canvasId: string,
  mode: string,
  settings: PlainRecord,
  displays: PlainRecord,
) => ({
  device: {
    data: {
      value: [
        [canvasId, { mode, data: { [mode]: settings }, displays: { value: Object.entries(displays) } }],
      ],
    },
  },
});
