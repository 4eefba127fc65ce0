import { computed } from 'vue';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import type { ProcessManager } from '@/ext-framework/contract/processing-services';
import { deviceManager } from '@/main/device/app';
import { kwsExtService } from '@/main/device-src-bridge/services/page-services';
import { QoApi } from '@/main/services/facade';
import { borderTxt, gcodeTxt } from './debug-programs';

type Call = (...args: never[]) => unknown;

/** The methods of a laser's process manager that are not in the common contract. */
export interface DebugProcessManager extends ProcessManager {
  uploadGCode?(job: { autoStart: number; gcode?: string }): Promise<unknown>;
  generateGcodeFromVyx?(path: string, canvasId: string, isFrame?: boolean): Promise<{ border?: string }>;
  startWalkBorder?(program: string): Promise<unknown>;
  stopWalkBorder?(): Promise<unknown>;
  getCurrentTaskId?(): string;
  onTimeChange?: Subscribe<number>;
  onStepChange?: Subscribe<string>;
  onUploadProgressChange?: Subscribe<number>;
}

type Subscribe<T> = (
  listener: (value: T, state: ReturnType<ProcessManager['getProcessingState']>) => void,
) => () => void;

export type DebugExt = Ext & { processManager?: DebugProcessManager; realtimeTaskId?: unknown };

/** The current device, for the debug pages. */
export function useCurrentExt() {
  const ext = computed(() => kwsExtService.ext() as DebugExt | undefined);
  const info = computed<DeviceInfo>(() => deviceManager.deviceInfo.value);
  return {
    ext,
    info,
    instanceId: computed(() => kwsExtService.currentInstanceId()),
    /** The machine is silent, so the shown state of the job is only the last known one. */
    isSilent: computed(() => ext.value?.job?.isMachineSilent?.value === true),
    /** The device can only be reached through the cloud. */
    isCloudOnly: computed(() => {
      const status = deviceManager.connectStatus[deviceManager.currentInstanceId.value];
      return status?.cloudConnected === true && !status.localConnected;
    }),
    name: computed(() => {
      const { name = info.value.deviceName } = info.value;
      return (typeof name === 'string' && name.trim()) || '-';
    }),
  };
}

export function methodOf(target: object | undefined, name: string): Call | undefined {
  const method = (target as Record<string, unknown> | undefined)?.[name];
  return typeof method === 'function' ? (method.bind(target) as Call) : undefined;
}

const DEBUG_JOB = { autoStart: 0, gcode: gcodeTxt };
/** The job in short form, for the log. */
export const DEBUG_JOB_TEXT = JSON.stringify({ ...DEBUG_JOB, gcode: '(gcode.txt)' });

/** The machines get the job and the frame from files on the phone. If the user cancels meanwhile, nothing is sent. */
export async function uploadDebugJob(
  manager: DebugProcessManager,
  { orders }: Pick<Ext, 'orders'>,
): Promise<unknown> {
  const ordered = orders.begin('job');
  const { fileHelper } = QoApi;
  await fileHelper.writeData('task/gcode.txt', gcodeTxt);
  await fileHelper.writeData('task/border.txt', borderTxt);
  ordered.throwIfAborted();
  return manager.uploadGCode!(DEBUG_JOB);
}
