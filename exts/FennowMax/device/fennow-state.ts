import { failureText } from '@/common/failure-text';
import { buildInstanceId } from '@/common/instance-id';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { PathValues } from '@/ext-framework/core/state/path-store';
import { DeviceExt } from '@/ext-framework/device-ext';
import type { FennowApis } from '../api/requests';
import { fennowCheckCodes } from '../checks/guards';
import type { FennowDefinition } from '../definition';
import type { ProcessListEntry } from '../job/process-tasks';
import { fennowMessages } from '../messages/fennow-messages';
import { deviceDataValues, processingModes, processingTypes } from '../parameters';
import { type RunningState, reportStateMap, toMachineState } from '../states';
import type { FennowInfo } from './fennow-info';
import {
  emptyProcessLists,
  FennowMaxReactiveStore,
  type FennowUiState,
  fennowMaxDefaultReactiveData,
} from './ui-state';

/** What a Fennow Max is, and what is known of it and its job. */
export abstract class FennowState extends DeviceExt<FennowInfo> {
  declare config: FennowDefinition;
  declare apis: FennowApis | null;
  override lang = fennowMessages;
  override processingModes = processingModes;
  override processingTypes = processingTypes;
  override deviceDataValues = deviceDataValues;
  readonly reactive = new FennowMaxReactiveStore(this, fennowMaxDefaultReactiveData());
  /** The machine was asked for its parts and has not answered: one that seems to be missing may be there. */
  arePartsUnknown = false;
  /** The task that the machine has last reported to be at work. */
  reportedTaskId = '';

  override get instanceId(): string {
    const { deviceCode, id } = this.config;
    return buildInstanceId(deviceCode || id, this.deviceInfo.snCode);
  }

  override get seriesCheckCodeMap() {
    return fennowCheckCodes;
  }

  override get processingMode(): ProcessMode {
    const mode = this.dataSource?.currentDeviceData.mode ?? this.reactiveData.processingMode;
    return (mode as ProcessMode | undefined) ?? 'LASER_PLANE';
  }

  // What pages follow.

  get page(): FennowUiState {
    return this.reactive.state;
  }

  override get reactiveData(): Record<string, unknown> {
    return this.reactive.data;
  }

  override updateReactiveData(path: string | PathValues, value?: unknown): void {
    const values: PathValues = typeof path === 'string' ? [[path, value]] : path;
    for (const pair of values) void this.reactive.updateByPath(...pair);
  }

  /** Answers the text that was shown. */
  emitError(key: string, type = 'info', args: Record<string, unknown> = {}, extra: object = {}): string {
    const filled = this.handleArgs({ ...args });
    this.showMessage({ key, contentI18nKey: key, type, args: filled, ...extra });
    try {
      return this.formatMsg(key, filled);
    } catch {
      return key;
    }
  }

  emitErrorByCmd(code: string, msg: string): void {
    this.onReceiveError({ code, msg });
  }

  // The job's parts.

  /** Indices of what the machine does next. */
  get currentTask(): number[] {
    const { taskList, processTaskId } = this.page.processing;
    return taskList[processTaskId]?.ids ?? [];
  }

  get currentProcesses(): ProcessListEntry[] {
    const { processList } = this.page.processing;
    return this.currentTask.flatMap((index) => processList[index] ?? []);
  }

  isLaserTask(): boolean {
    return this.page.processing.processList.some(({ processHead }) => processHead === 'LASER');
  }

  get isNotLaserTask(): boolean {
    return this.page.processing.processList.some(({ processHead }) => processHead !== 'LASER');
  }

  initProcessTask(): void {
    const lists = Object.entries({ processTaskId: 0, ...emptyProcessLists() });
    this.updateReactiveData(lists.map(([name, value]) => [`processing.${name}`, value]));
  }

  // What the machine is at.

  /** A machine that does not answer is still at what it has last reported. An option passes the failure on. */
  async getCurrentStatus({ mustAnswer = false } = {}): Promise<MachineState | undefined> {
    try {
      const status = await this.apis!.getStatus!<RunningState>();
      if (!status.curMode?.mode) throw new Error('the machine does not tell what it is at');
      this.data = { isUpdateFirmware: status.curMode.mode === 'P_UPGRADE' };
      return toMachineState(status);
    } catch (error) {
      this.logError('getCurrentStatus', failureText(error));
      if (mustAnswer) throw error;
      return this.deviceInfo.currentStatus as MachineState | undefined;
    }
  }

  updateCurrentStatus(currentStatus: MachineState | undefined): void {
    this.updateUsedDevice({ currentStatus });
  }

  /** While it works, only the task is news: its state is reported beside it. So it is without a mode. */
  updateModeChange({ mode = '', taskId }: { mode?: string; taskId?: string } = {}): void {
    this.noteTask(taskId);
    if (!mode || mode === 'Work') {
      this.updateDeviceInfo({ taskId });
      return;
    }
    this.data = { isUpdateFirmware: mode === 'P_UPGRADE' };
    this.updateDeviceInfo({ taskId, currentStatus: reportStateMap[mode] });
  }

  noteTask(taskId: unknown): void {
    this.reportedTaskId = typeof taskId === 'string' ? taskId.trim() : '';
  }

  /** Reads again what is open, fitted and plugged in. */
  async updateConnectInfo(): Promise<void> {
    try {
      this.updateDeviceInfo(await this.apis!.connectInfo!<FennowInfo>());
      this.arePartsUnknown = false;
    } catch (error) {
      this.arePartsUnknown = true;
      this.logError('updateConnectInfo', failureText(error));
    }
  }

  updateBoardInfo(): void {
    const { drawerStatus = false, heightenStatus = false, heightenDoorStatus = false } = this.deviceInfo;
    this.updateReactiveData(Object.entries({ drawerStatus, heightenStatus, heightenDoorStatus }));
  }

  async homingStatus(): Promise<boolean> {
    try {
      return await this.apis!.isHomingZ!<boolean>();
    } catch (error) {
      this.logError('homingStatus', failureText(error));
      return true;
    }
  }

  /** Whether the machine has to be homed before it moves. One that does not tell has to. */
  async checkResetInterrupt(): Promise<boolean> {
    if (!this.connected) return false;
    let resetInterrupt = true;
    try {
      resetInterrupt = Boolean(await this.apis!.isResetInterrupt!());
    } catch (error) {
      this.logError('checkResetInterrupt', failureText(error));
    }
    this.updateDeviceInfo({ resetInterrupt });
    return resetInterrupt;
  }

  closeResetHomeModal(): void {
    this.updateDeviceInfo({ resetInterrupt: false });
  }

  resetOriginHomeStatus(): void {
    this.updateDeviceInfo({ loadingResetHomeButton: false, resetInterrupt: false });
  }
}
