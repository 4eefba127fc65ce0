import type { GenerateContext } from './context';
import { DEFAULT_ELEMENT_PARAMETERS, DEFAULT_MODE_SETTINGS } from './default-parameters';
import { GeneratorLogger } from './generator-logger';
import { isNamed, processingOf } from './job/component-parts';
import { firstSeenLayers } from './job/data-parser';
import { GcodeFileLayout } from './job/file-layout';
import type { GeneratorPlatform } from './job/generator-data-parser';
import { type FileReading, readFileContent } from './job/read-file-content';
import type { CanvasDeviceData, CanvasElement } from './job/types';
import { withoutLongTexts } from './long-texts';

/** What a project file holds that programs are made from. */
interface VyxProject {
  /** The canvas that was active when the project was saved. */
  canvasId: string;
  /** The extension id of the device that the project was made for. */
  extId?: string;
  /** By canvas id. */
  device?: { data?: Map<string, CanvasDeviceData> | Record<string, CanvasDeviceData> };
}

export type VyxOptions = Partial<
  Pick<GenerateContext, 'deviceType' | 'type' | 'canvasData' | 'processingOptions' | 'ordered'>
> & {
  /** Only these displays are processed. When empty, all are. */
  elementIds?: readonly string[];
};

/** What to generate from a project file. Options that are not given come from the project. */
export async function prepareVyxContext(
  platform: GeneratorPlatform,
  vyxPath: string,
  { elementIds = [], ...options }: VyxOptions,
): Promise<GenerateContext> {
  GeneratorLogger.info('vyxFile', vyxPath);
  const { canvasId, device, extId } = await readProject(vyxPath, platform.fs).catch((cause) => {
    throw new Error(`The project can't be read: ${vyxPath}`, { cause });
  });
  const activeCanvasId = options.processingOptions?.canvasInfo?.activeCanvasId || canvasId;
  const all = options.canvasData ?? (await convertCanvas(platform, vyxPath, activeCanvasId));
  const chosen = new Set(elementIds);
  const canvasData = chosen.size > 0 ? all.filter((element) => isNamed(element, chosen)) : all;
  if (all.length > 0 && canvasData.length === 0)
    throw new Error('Nothing of what was chosen is on the canvas.');
  const data = device?.data;
  const deviceData = data instanceof Map ? data.get(activeCanvasId) : data?.[activeCanvasId];
  return {
    ...options,
    deviceType: options.deviceType ?? extId ?? 'SabloMax',
    type: options.type ?? 'process',
    canvasData,
    // A part of the design is processed in the order of the whole: its cuts may have to come last.
    layerOrder: firstSeenLayers(all),
    deviceData: completeDeviceData(canvasData, deviceData),
  };
}

async function readProject(path: string, files: FileReading): Promise<VyxProject> {
  const json = withoutLongTexts(new Uint8Array(await files.read2Buffer(path)));
  return withMaps(JSON.parse(new TextDecoder().decode(json))) as VyxProject;
}

/** Has the kit write the displays of the canvas to a file, and reads those that are not hidden. */
async function convertCanvas(
  { zqm, fs, appDataPath }: GeneratorPlatform,
  vyxPath: string,
  activeCanvasId: string,
): Promise<CanvasElement[]> {
  const { canvasDataPath: folder, canvasDataFile } = GcodeFileLayout;
  const canvasDataPath = `${appDataPath}/${folder}${canvasDataFile}`;
  // If the kit fails, it just writes nothing. Without this, the last project would be made in place of this one.
  await fs.emptyAppDirSync(canvasDataPath, true);
  await zqm.parseVyx2CanvasData({ vyxPath, canvasDataPath, activeCanvasId });
  if (!(await fs.exists(canvasDataPath))) throw new Error(`The project can't be converted: ${vyxPath}`);
  const displays = await readJsonWithMaps<CanvasElement[]>(canvasDataPath, fs);
  return displays.filter(({ visible }) => visible !== false);
}

/** Reads JSON in which a map is stored as a record with its entries. */
export async function readJsonWithMaps<T>(source: string | Blob, files?: FileReading): Promise<T> {
  return withMaps(JSON.parse(await readFileContent(source, 'text', files))) as T;
}

/**
 * Replaces a reviver in `JSON.parse`, which takes several times as long for a large project, and blocks a cancel meanwhile.
 */
function withMaps(value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value;
  const members = value as Record<string, unknown>;
  for (const name in members) {
    const member = members[name];
    if (typeof member === 'object') members[name] = withMaps(member);
  }
  return members.dataType === 'Map' ? new Map(members.value as [unknown, unknown][]) : value;
}

/** Gives every display that has no processing data the default ones of its kind. */
export function completeDeviceData(
  canvasData: readonly CanvasElement[],
  deviceData: CanvasDeviceData = {
    mode: 'LASER_PLANE',
    displays: new Map(),
    data: { LASER_PLANE: { ...DEFAULT_MODE_SETTINGS } },
  },
): CanvasDeviceData {
  for (const element of canvasData) {
    const { id, type, isFill = false } = element;
    if (processingOf(element, deviceData.displays)) continue;
    const processingType = defaultProcessingType(type, isFill);
    const data = { [processingType]: DEFAULT_ELEMENT_PARAMETERS[processingType] };
    deviceData.displays.set(id, { isFill, type, processingType, data, processIgnore: false });
  }
  return deviceData;
}

function defaultProcessingType(type: string, isFill: boolean) {
  if (type === 'BITMAP') return 'BITMAP_ENGRAVING';
  return isFill ? 'FILL_VECTOR_ENGRAVING' : 'VECTOR_ENGRAVING';
}
