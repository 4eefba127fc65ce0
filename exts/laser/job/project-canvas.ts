import type { Logger } from '@/common/log';
import { isRecord } from '@/common/records';
import { hostPage } from '@/ext-framework/contract/host-page';

/** What a job's description says of the design. */
export interface CanvasFacts {
  mode?: string;
  lights: string[];
}

interface NativeProcessing {
  /** The device data of all canvases of the open project, as a record or its text. */
  exportAllDeviceJson?(): Promise<unknown>;
}

interface ExportedProject {
  error?: unknown;
  currentCanvasId?: unknown;
  device?: { data?: { value?: [canvasId: string, data?: CanvasData][] } };
}

interface CanvasData {
  mode?: string;
  displays?: unknown;
}

const PREFIX = '[processor]';

/** Asks the native screens, which hold the design when the page has no canvas of its own. */
export async function resolveCurrentCanvas(canvasId: string, logger: Logger): Promise<CanvasFacts> {
  const nothing: CanvasFacts = { lights: [] };
  const { QoApi } = hostPage as { QoApi?: { kwsProcessingService?: NativeProcessing } };
  const native = QoApi?.kwsProcessingService;
  if (!native?.exportAllDeviceJson) {
    logger.log(`${PREFIX} exportAllDeviceJson 不存在，mode/light 兜底为空`);
    return nothing;
  }
  try {
    const answer = await native.exportAllDeviceJson();
    const project = (typeof answer === 'string' ? JSON.parse(answer) : answer) as ExportedProject | null;
    if (!project || project.error) {
      logger.log(`${PREFIX} exportAllDeviceJson 结果为空/错误`, project?.error);
      return nothing;
    }
    const canvases = project.device?.data?.value ?? [];
    if (canvases.length === 0) {
      logger.log(`${PREFIX} exportAllDeviceJson 无画布数据`, Object.keys(project));
      return nothing;
    }
    const [usedId, data] = chooseCanvas(canvases, project.currentCanvasId, canvasId, logger);
    if (!data) {
      logger.log(`${PREFIX} exportAllDeviceJson 画布数据为空`);
      return nothing;
    }
    const lights = extractLightsFromCanvas(data);
    logger.log(`${PREFIX} resolveCurrentCanvas`, usedId, data.mode, lights, formOf(data.displays));
    return { mode: data.mode, lights };
  } catch (error) {
    logger.log(`${PREFIX} resolveCurrentCanvas 失败`, error);
    return nothing;
  }
}

function chooseCanvas(
  canvases: [string, CanvasData?][],
  nativeId: unknown,
  ownId: string,
  logger: Logger,
): [string, CanvasData?] {
  const wanted = typeof nativeId === 'string' && nativeId ? nativeId : ownId;
  const found = canvases.find(([id]) => id === wanted);
  if (found) return found;
  const ids = canvases.map(([id]) => id);
  const details = { nativeId, ownId, ids, usedId: ids[0], isOneOfMany: ids.length > 1 };
  logger.log(`${PREFIX} canvasId 缺失，回退画布`, details);
  return canvases[0]!;
}

function formOf(displays: unknown): string {
  if (Array.isArray(displays)) return 'array';
  if (!isRecord(displays)) return 'none';
  return Array.isArray(displays.value) ? 'map-value' : 'object';
}

function displaysOf(displays: unknown): unknown[] {
  switch (formOf(displays)) {
    case 'array':
      return displays as unknown[];
    case 'map-value':
      return (displays as { value: [string, unknown][] }).value.map(([, display]) => display);
    case 'object':
      return Object.values(displays as object);
    default:
      return [];
  }
}

interface StoredDisplay {
  processIgnore?: boolean;
  processingType: string;
  data?: Record<string, StoredParameters | undefined>;
}

interface StoredParameters {
  materialType?: string;
  parameter?: Record<string, { processingLightSource?: string } | undefined>;
}

/** The light sources of the displays that take part, each once. */
export function extractLightsFromCanvas({ displays }: CanvasData): string[] {
  const lights = new Set<string>();
  for (const display of displaysOf(displays) as (StoredDisplay | undefined)[]) {
    if (!display || display.processIgnore) continue;
    const { materialType = '', parameter } = display.data?.[display.processingType] ?? {};
    const light = (parameter?.[materialType] ?? parameter?.customize)?.processingLightSource;
    if (light) lights.add(light);
  }
  return [...lights];
}
