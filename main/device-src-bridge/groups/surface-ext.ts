import type { Ext } from '@/ext-framework/contract/ext';
import type { ProcessManager } from '@/ext-framework/contract/processing-services';
import type { TaskManager } from '@/ext-framework/contract/task-manager';
import { requireExt } from '@/main/device-src-bridge/core/device-access';
import { textOrNull } from '../core/shapes';

/** A condition for a device action. Only exactly `true` blocks the action. */
interface CheckRule {
  check?(ext: Ext, args: readonly unknown[]): unknown;
  isOfJob?: boolean;
  /** Tells the user about the refusal. */
  handler?(ext: Ext): unknown;
}

export interface DeviceChecker {
  /** By action. */
  configs?: Record<string, { keys?: readonly string[] | ((ext: Ext) => readonly string[]) }>;
  rules?: Record<string, CheckRule>;
  beforeCheck?(ext: Ext, keys: readonly string[]): unknown;
}

/**
 * Passes the allowed upload to `run`. If a check refuses, the result has the code -1 and the name of the check. The upload
 * itself returns false if a newer one has replaced it.
 */
export type GuardedUpload = (
  run: (upload: () => Promise<unknown>) => Promise<unknown>,
  onBlocked: (key: string) => void,
  options: { autoStart: number; ignoreKeys: string[] },
) => Promise<{ code?: number; key?: unknown; message?: string } | undefined>;

/** Members of extensions that only the native side's calls use. Many models lack some of them. */
export interface SurfaceExt extends Ext {
  /** When a record is assigned, it is merged into the old one. */
  data: Record<string, unknown>;
  readonly taskManager: TaskManager;
  readonly processManager?: ProcessManager & { uploadGCode?: GuardedUpload };
  readonly checker?: { device?: DeviceChecker };
  readonly snResourcePath?: { readonly previewPath?: string };
  /** After a power loss: whether the interrupted job can go on, because no other job has run since. */
  readonly powerFailure?: { readonly canGoOn: boolean };
  checkDataBeforeProcess?(answers: { ignoreKeys: readonly string[] }): Promise<unknown>;
  getCurrentStatus?(): unknown;
  getDeviceTaskId?(): unknown;
}

export function currentExt(): SurfaceExt {
  return requireExt() as SurfaceExt;
}

export function serialOf({ deviceInfo }: SurfaceExt): string {
  return typeof deviceInfo.snCode === 'string' ? deviceInfo.snCode : '';
}

/** The id of the job that this app has made for the device. */
export function localTaskId(ext: SurfaceExt): string | null {
  const snCode = serialOf(ext);
  return snCode ? textOrNull(ext.taskManager.getTask(snCode)?.id) : null;
}
