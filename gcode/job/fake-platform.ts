/*
 * Stands in for the phone in tests, with a file system and a kit that live in one map of files.
 * What the parser writes, the kit functions can read, and their results land in the same map,
 * where a test looks them up through `jobFile` and `jobJson`. Kit functions that a test may ask
 * about also leave their name and arguments in `kitCalls`, in the order of the calls. A test
 * changes the behaviour by replacing a kit function or setting `onWrite`. `createDesign` builds
 * the matching input for the parser.
 */
import type { AlphaKit } from './bitmap-resize';
import type { GeneratorPlatform } from './generator-data-parser';
import type { GcodeRequest } from './platform';
import type { CanvasDeviceData, CanvasElement, ModeSettings, ParameterRecord } from './types';

type Kit = GeneratorPlatform['zqm'] & AlphaKit;

/** A phone in memory for tests: files by their path below the app data folder, and the calls to the kit. */
export class FakePlatform implements GeneratorPlatform {
  readonly appDataPath = '/data';
  /**
   * The keys have no leading `/data/`. Contents are kept as they were handed over, so a test can
   * compare a typed array by identity.
   */
  readonly files = new Map<string, unknown>();
  /** When files were written, for tests in which that matters. */
  readonly times = new Map<string, number>();
  readonly kitCalls: unknown[][] = [];
  readonly logger = { info() {}, error() {}, debug() {} };
  /** Runs before each write and may fail it. */
  onWrite?: (path: string) => void;
  /** The elements that the kit finds in any project file. */
  projectCanvas: CanvasElement[] = [];
  readonly storage = { getItem: () => null };
  /**
   * Chance and clock are fixed, so that repeated runs give the same results.
   */
  random = () => 0.5;
  now = () => new Date(2024, 2, 5, 14, 7, 9);

  readonly fs = {
    // The hook runs first: if it throws, the file is not stored. It gets the path as the caller
    // wrote it, with or without the app data folder. In copy mode `data` is the path of the
    // source.
    writeData: async (path: string, data: unknown, mode?: 'copy') => {
      this.onWrite?.(path);
      this.files.set(this.local(path), mode === 'copy' ? this.read(String(data)) : data);
    },
    copy: async (source: string, target: string) => {
      this.files.set(this.local(target), this.read(source));
    },
    // Removes the path itself and everything below it. The added slash keeps `task2/x` when `task`
    // is emptied.
    emptyAppDirSync: async (path: string) => {
      const local = this.local(path).replace(/\/$/, '');
      for (const file of this.files.keys()) {
        if (file === local || file.startsWith(`${local}/`)) this.files.delete(file);
      }
    },
    read2Str: async (path: string) => String(this.read(path)),
    read2Buffer: async (path: string) => new TextEncoder().encode(String(this.read(path))).buffer,
    read2JSON: async (path: string) => JSON.parse(String(this.read(path))),
    getFileSize: async (path: string) => String(this.read(path)).length,
    // A folder has no entry of its own and exists only as long as a file lies below it.
    exists: async (path: string) => this.files.has(this.local(path)) || this.below(path).length > 0,
    // Gives the first part of each remaining path, so a subfolder with several files is listed
    // once.
    readdirSync: async (folder: string) => [
      ...new Set(this.below(folder).map((file) => file.split('/')[0]!)),
    ],
    removeSync: (path: string) => this.fs.emptyAppDirSync(path),
    rename: async (path: string, newPath: string) => {
      this.files.set(this.local(newPath), this.read(path));
      this.files.delete(this.local(path));
    },
    // Looks the path up as it stands, so it has to be relative to the app data folder, whereas
    // `calculateMd5` takes full paths, too.
    statFile: async (path: string) =>
      this.files.has(path)
        ? { size: String(this.files.get(path)).length, mtimeMs: this.times.get(path) }
        : undefined,
    /** Tells two contents apart as well as a checksum. */
    calculateMd5: async (path: string) => String(this.read(path)),
  };

  readonly zqm: Kit = {
    // Writes a recognizable program that names its manifest, so a test can tell the border from
    // the job itself.
    genGCode: async (request: GcodeRequest) => {
      this.kitCalls.push(['genGCode', request]);
      this.files.set(request.outputFile, `program of ${request.manifestName ?? 'manifest.json'}`);
      return { code: 0, gcode: request.outputFile };
    },
    killGcodeGenerate: async () => ({ code: 0 }),
    zqmHandle: async (name, params) => {
      this.kitCalls.push([name, params]);
      return { code: 0 };
    },
    parseVyx2CanvasData: async (options) => {
      this.kitCalls.push(['parseVyx2CanvasData', options]);
      this.files.set(this.local(options.canvasDataPath), JSON.stringify(this.projectCanvas));
    },
    // Answers nothing, which the parser takes as a failed cut. A test with a mask has to put its
    // own function here.
    cropCanvasElementsWithMask: async () => undefined,
    kerf: async () => ({ code: 0 }),
    sliceImage: async (count, _, folder, id) => {
      for (let slice = 1; slice <= count; slice++) this.files.set(`${folder}/${id}-${slice}.png`, 'slice');
    },
    // The image functions don't read their source, so a test need not create it. They differ in
    // where the result goes: `bitmap_calDataWithMode`, for example, derives it from its second
    // argument.
    bitmap_BytesArrayToImg: (...args) => this.image('bitmap_BytesArrayToImg', args, args[0]),
    bitmap_processGray: (...args) => this.image('bitmap_processGray', args, `${args[0]}_gray`),
    bitmap_dataToGray: (...args) => this.image('bitmap_dataToGray', args, `${args[0]}_gray`),
    bitmap_resize: (...args) => this.image('bitmap_resize', args, `${args[0]}_resized`),
    bitmap_calDataWithMode: (...args) => this.image('bitmap_calDataWithMode', args, `${args[1]}_dithered`),
    bitmap_grayDataToImg: (...args) => this.image('bitmap_grayDataToImg', args, `${args[0]}.png`),
  };

  /** The content of a file in the job folder. */
  jobFile(name: string): unknown {
    return this.files.get(`task/originalData/${name}`);
  }

  jobJson(name = 'manifest.json') {
    return JSON.parse(String(this.jobFile(name)));
  }

  private async image(name: string, args: unknown[], output: string): Promise<string> {
    this.kitCalls.push([name, ...args]);
    this.files.set(this.local(output), `pixels by ${name}`);
    return output;
  }

  private below(folder: string): string[] {
    const start = `${this.local(folder)}/`;
    return [...this.files.keys()].flatMap((file) => (file.startsWith(start) ? file.slice(start.length) : []));
  }

  private read(path: string): unknown {
    const local = this.local(path);
    if (!this.files.has(local)) throw new Error(`no such file: ${local}`);
    return this.files.get(local);
  }

  /**
   * Brings both spellings of a full path to the key: `/data/task/a.png` and
   * `localhost//data/task/a.png` become `task/a.png`. Relative paths stay as they are.
   */
  private local(path: string): string {
    return path.replace(/^(localhost\/)?\/data\//, '');
  }
}

export interface DesignItem {
  element: Partial<CanvasElement> & { id: string };
  processingType: string;
  params?: ParameterRecord;
  processIgnore?: boolean;
}

/** The canvas data and processing data of a design; an element is a 10 x 10 mm path unless it says otherwise. */
export function createDesign(items: readonly DesignItem[], settings: ModeSettings = {}) {
  // The element is spread last, so a field given as undefined still replaces its default. Tests
  // use that to take the path away.
  const canvasData = items.map(({ element }): CanvasElement => {
    return { type: 'PATH', x: 0, y: 0, width: 10, height: 10, path: 'M0 0L10 10', ...element };
  });
  const displays: CanvasDeviceData['displays'] = new Map(
    items.map(({ element, processingType, params = { power: 10 }, processIgnore = false }) => {
      // The speed of 10 is only a default, while the power of 10 is lost as soon as a test passes
      // any `params`.
      const set = { materialType: 'customize', parameter: { customize: { speed: 10, ...params } } };
      return [element.id, { processIgnore, processingType, data: { [processingType]: set } }];
    }),
  );
  const deviceData: CanvasDeviceData = { mode: 'LASER_PLANE', data: { LASER_PLANE: settings }, displays };
  return { canvasData, deviceData };
}
