import { bitmapElementDefaults, convertUnits, vectorElementDefaults } from './element-fields';
import type { ProcessElement, ProcessParams } from './types';

export const defaultProcessParams = (): ProcessParams => ({
  processMode: 'LASER_PLANE',
  start: { x: 0, y: 0, z: 0 },
  size: { w: 0, h: 0 },
  offset: { x: 0, y: 0 },
  rotate: false,
  accel: 2000,
  maxPower: 1000,
  overScan: false,
  version: 'unknow',
  delta: 0.1,
  neg_sign: 0,
  swap_xy: 0,
  enableRelative: false,
  surfacePath: 'surface.txt',
  cylJsonPath: 'cyl_json.txt',
});

export interface KerfRecord {
  id: string;
  kerfDistance: number;
}

export interface BreakPointSettings {
  /** "count" or "distance". */
  breakPointMode: string;
  breakPointCount: number;
  breakPointDistance: number;
  breakPointSize: number;
  breakPointPower: number;
}

/** The description of a job from which the native kit writes the program. */
export class ProcessManifest {
  head = '';
  tail = '';
  readonly params: ProcessParams;
  elements: ProcessElement[] = [];
  /** Documents that the kit renders to images: one-entry records from the image's name to the document. */
  readonly svgBody: Record<string, string>[] = [];
  kerfData: KerfRecord[] = [];
  breakPointData: Record<string, unknown>[] = [];
  /** The calibration that an LR390 with the cheaper hardware needs for frames. */
  fl_calib_big_blue_LR390?: string;

  constructor(extraParams: Partial<ProcessParams> = {}) {
    this.params = { ...defaultProcessParams(), ...extraParams };
  }

  addElement(element: ProcessElement): void {
    this.elements.push(element);
  }

  /** Adds an element made from the record. Without `convert`, its values already have the manifest's units. */
  updateElementData(record: object, isBitmap: boolean, convert = true): void {
    const defaults = isBitmap ? bitmapElementDefaults() : vectorElementDefaults();
    // Two spreads in one literal are many times slower, which matters with thousands of elements.
    const element = Object.assign(defaults, record) as unknown as ProcessElement;
    if (convert) convertUnits(element);
    this.addElement(element);
  }

  addFillSvg(svg: string, id: string): void {
    this.svgBody.push({ [id]: svg });
  }

  addKerfElement(id: string, kerfDistance: number): void {
    this.kerfData.push({ id, kerfDistance });
  }

  addBreakPointElement(id: string, settings: BreakPointSettings): void {
    const { breakPointMode, breakPointSize: tabSize, breakPointPower: tabPower } = settings;
    if (breakPointMode === 'count') {
      const tabNumber = settings.breakPointCount;
      this.breakPointData.push({ id, tabType: 'TabNum', tabNumber, tabSize, tabPower });
    } else if (breakPointMode === 'distance') {
      const tabDist = settings.breakPointDistance;
      this.breakPointData.push({ id, tabType: 'TabDist', tabDist, tabSize, tabPower });
    }
  }

  /** Keeps `svgBody`: the images of a job are rendered again with its framing. */
  clearElementData(): void {
    this.elements = [];
    this.kerfData = [];
    this.breakPointData = [];
  }

  /** Takes the elements with these ids out. */
  filterElementData(ids: readonly string[]): void {
    const removed = new Set<string | undefined>(ids);
    this.elements = this.elements.filter(({ id }) => !removed.has(id));
  }

  updateGcodeHead(text: string): void {
    this.head = text;
  }

  prefixGCodeHead(text: string): void {
    this.head = text + this.head;
  }

  updateGcodeTail(text: string): void {
    this.tail = text;
  }

  updateProcessParams(params: Partial<ProcessParams>): void {
    Object.assign(this.params, params);
  }

  toJSON() {
    const { head, tail, params, elements, fl_calib_big_blue_LR390 } = this;
    return { head, tail, params, elements, fl_calib_big_blue_LR390 };
  }
}
