import type { Logger } from '@/common/log';
import { isRecord, ownEntry, type PlainRecord } from '@/common/records';
import { nativeProcessing } from './phone';

/** How one canvas of the open project is processed. */
export interface CanvasEntry {
  mode?: string;
  /** The settings of each mode. */
  data?: Record<string, PlainRecord>;
  /** The settings of each display. */
  displays?: { value?: [id: string, display: PlainRecord][] };
}

/** The open project's settings of all canvases, as the native screens tell them. */
interface ExportedProject {
  error?: unknown;
  device?: { data?: { value?: [canvasId: string, entry?: CanvasEntry][] } };
}

/** Why it isn't known how a canvas is processed. */
export type EntryRefusal = 'missingCall' | 'unreadable' | 'refused' | 'unknownCanvas';

/** Fails when the phone doesn't answer. */
export async function readCanvasEntry(
  canvasId: string,
): Promise<{ entry: CanvasEntry; refusal?: undefined } | { refusal: EntryRefusal; detail?: unknown }> {
  const native = nativeProcessing();
  if (!native.exportAllDeviceJson) return { refusal: 'missingCall' };
  const answer = await native.exportAllDeviceJson();
  let project: ExportedProject | undefined;
  try {
    project = typeof answer === 'string' ? JSON.parse(answer) : (answer as ExportedProject);
  } catch (detail) {
    return { refusal: 'unreadable', detail };
  }
  if (!project || project.error) return { refusal: 'refused', detail: project?.error };
  const entry = project.device?.data?.value?.find(([id]) => id === canvasId)?.[1];
  return isRecord(entry)
    ? { entry: entry as CanvasEntry }
    : { refusal: 'unknownCanvas', detail: { canvasId } };
}

export const modeDataOf = ({ mode = '', data }: CanvasEntry): PlainRecord => ({
  ...ownEntry(data, mode),
  mode,
});

const reasons: Readonly<Record<EntryRefusal, string>> = {
  missingCall: 'kwsProcessingService.exportAllDeviceJson 不存在',
  unreadable: 'exportAllDeviceJson 结果解析失败',
  refused: '原生 exportAllDeviceJson 失败或为空',
  unknownCanvas: 'vyx 未找到 canvasId 对应加工数据',
};

/** How the canvas is to be printed in its present mode. An empty record when the phone doesn't tell. */
export async function readModeData(canvasId: string, logger: Logger): Promise<PlainRecord> {
  const told = await readCanvasEntry(canvasId);
  if (!told.refusal) return modeDataOf(told.entry);
  logger.error(`中止：${reasons[told.refusal]}`, told.detail);
  return {};
}
