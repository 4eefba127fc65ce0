import { nameSet, type ValueOf } from '@/common/value-set';
import { processHeadTable } from '../heads/head-table';

/** The part of a job that one head does. */
export interface ProcessListEntry {
  layerId: string;
  layerTag?: string;
  groupKey: string;
  processHead: string;
  /** The power in watts that its parameters are made for. */
  LaserPower: number;
  manifest: string;
  /** Its program in the task's archive. */
  gcode: string;
  previewPath: string;
  funcName: string;
  toolType?: string;
  priority: number;
  isActive: boolean;
  timeUse: number;
  notCombine?: boolean;
  officeBrush?: unknown;
  isDone?: boolean;
  /** Estimated seconds. */
  totalTime?: number;
}

/** What the machine does in one go. */
export interface ProcessTaskEntry {
  /** Indices into the list of processes. */
  ids: number[];
  layer_id: string;
  layerTag?: string;
  color?: string;
  estimatedTime: number;
  isDone: boolean;
}

interface ElementRow {
  processHead?: unknown;
  layerTag?: unknown;
  laser?: unknown;
  /** In the units of the manifest. */
  power?: unknown;
  speed?: unknown;
}

export interface ProcessLists {
  processList: ProcessListEntry[];
  taskList: ProcessTaskEntry[];
  /** The elements of each group by its key. */
  processListData: Record<string, ElementRow[]>;
}

const LAYER = '1';
const watts: Readonly<Partial<Record<string, number>>> = { laser_10W: 10, laser_20W: 20 };
/** The power in watts that the element's parameters are made for, if they name it. */
export const wattsOf = ({ laser }: ElementRow): number | undefined => watts[String(laser)];

export function buildProcessLists(elements: readonly ElementRow[], mountedPower: number): ProcessLists {
  const processListData: ProcessLists['processListData'] = {};
  for (const element of elements) {
    const groupKey = `${LAYER}-${element.processHead || 'LASER'}`;
    processListData[groupKey] ??= [];
    processListData[groupKey].push(element);
  }
  const processList = Object.entries(processListData)
    .map(([groupKey, [first]]) => describeProcess(groupKey, first!, mountedPower))
    .sort((a, b) => a.priority - b.priority);
  const taskList = groupProcessTasks(processList).map((ids): ProcessTaskEntry => {
    const { layerId, layerTag } = processList[ids[0]!]!;
    return { ids, layer_id: layerId, layerTag, color: layerTag, estimatedTime: 0, isDone: false };
  });
  return { processList, taskList, processListData };
}

function describeProcess(groupKey: string, first: ElementRow, mountedPower: number): ProcessListEntry {
  const processHead = groupKey.slice(LAYER.length + 1);
  const head = processHeadTable[processHead] ?? processHeadTable.LASER!;
  const { out, previewPath = out, funcName, toolType, priority, isActive, notCombine } = head;
  return {
    layerId: LAYER,
    layerTag: first.layerTag as string | undefined,
    groupKey,
    processHead,
    LaserPower: wattsOf(first) ?? mountedPower,
    manifest: head.in,
    gcode: `${LAYER}-${out}`,
    previewPath,
    funcName,
    toolType,
    priority,
    isActive,
    timeUse: 0,
    notCombine,
  };
}

export const CombineState = nameSet('ACTIVE', 'PASSIVE', 'DEFAULT');
export type CombineState = ValueOf<typeof CombineState>;

type Combinable = Pick<ProcessListEntry, 'layerId' | 'isActive' | 'notCombine' | 'officeBrush'>;

/** An active and a passive head can work in one go, unless one of them has to be alone. */
export function groupProcessTasks(processes: Combinable[]): number[][] {
  const layers: Record<string, Combinable[]> = {};
  // JavaScript sorts whole-number keys first, so layers with such ids come before the others.
  for (const process of processes) {
    layers[process.layerId] ??= [];
    layers[process.layerId]!.push(process);
  }
  const tasks: number[][] = [];
  let index = 0;
  for (const layer of Object.values(layers)) {
    let state: CombineState = 'DEFAULT';
    for (const process of layer) {
      if (process.officeBrush) process.notCombine = false;
      const { notCombine, isActive } = process;
      const joins: boolean = !notCombine && state === (isActive ? 'PASSIVE' : 'ACTIVE');
      if (joins) tasks.at(-1)!.push(index++);
      else tasks.push([index++]);
      state = notCombine || joins ? 'DEFAULT' : isActive ? 'ACTIVE' : 'PASSIVE';
    }
  }
  return tasks;
}
