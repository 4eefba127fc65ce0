import type { Logger } from '@/common/log';
import { sleep } from '@/common/timing';
import { lastPart } from '../../printer-core/folders';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { PrintFile } from '../rip-files/file-names';
import { toMachineState } from '../task-list/device-status';
import { shownPrintOf } from '../task-list/shown-print';
import type { PrintTaskFiles } from '../task-list/task-files';
import { HEAD_PASS, newPasses, passIndexOfFile } from './pass-files';
import type { PrintRuns } from './print-runs';
import { CANCELLED, failed, type RunResult, SUCCESS } from './run-result';

const LOOK_MS = 1000;
const MAX_LOOKS = 120;
/** After so many looks the printer is asked to wait on, as it would give up by itself. */
const LOOKS_BETWEEN_RESETS = 10;
const GROWING_MS = 3000;
/** The same while the phone is still writing a file. */
const GROWING_LOOKS = 3;
const MAX_GROWING_LOOKS = 40;
const MAX_ATTEMPTS = 3;
const ATTEMPT_MS = 10_000;
const REPLY_MS = 20_000;
const LOST_PRINTER_MS = 30_000;
const JOB_FILE = 1;

const TOO_SLOW = 'UPLOAD PD TIME_OUT 30s';

export type PrintDataType = 'head' | 'pass_data';

type ReceivingPrinter = Pick<
  FilmPrinter,
  | 'apis'
  | 'clientId'
  | 'connected'
  | 'fileHelper'
  | 'reactiveData'
  | 'showToast'
  | 'taskController'
  | 'useNewProtocol'
>;

/** Sends the data of a print, file by file, while the phone makes them. */
export class PassTransfer {
  /** The passes that the printer has already got, by task. */
  readonly passDataMap = new Map<string, Set<string>>();
  private uploadPDTimer?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly ext: ReceivingPrinter,
    private readonly runs: PrintRuns,
    private readonly logger: Logger,
  ) {}

  clearUploadPDTimer(): void {
    clearTimeout(this.uploadPDTimer);
    this.uploadPDTimer = undefined;
  }

  /** If the printer isn't connected again in time, its task is cancelled. */
  private cancelUnlessBack(taskId: string): void {
    this.clearUploadPDTimer();
    this.uploadPDTimer = setTimeout(() => {
      this.runs.cancel(taskId).then(
        () => this.ext.showToast('warning', 'device.pv210.cancel_printing'),
        (error) => this.logger.error('cancelPVProcessing', error),
      );
    }, LOST_PRINTER_MS);
  }

  async startUploadPD({ id: taskId, pdPath, gcodeRootPath }: PrintTaskFiles): Promise<RunResult> {
    const { ext } = this;
    if (!ext.connected) {
      this.runs.stop(taskId);
      this.cancelUnlessBack(taskId);
      return failed('DEVICE DISCONNECT');
    }
    const files = filesOf(ext);
    // The length of the head file isn't known, but it must not be empty.
    const hasHead = async () =>
      (await this.askPhone(() => files.exists(pdPath))) && (await this.readData(pdPath)).byteLength > 0;
    const isFound = await this.lookFor(taskId, hasHead);
    if (this.runs.isStopped(taskId)) return CANCELLED;
    if (!isFound) return failed('RIP TIME OUT HEAD NOT FOUND');
    const head = await this.uploadPassData(pdPath, taskId, 'head');
    if (head.code !== 0) return head;
    this.passDataMap.set(taskId, new Set());
    try {
      const result = await this.multiplyUploadPass(gcodeRootPath, taskId);
      // Cancelled while the last pass was on its way.
      if (this.runs.isStopped(taskId)) return CANCELLED;
      if (result.code === 0) {
        this.clearUploadPDTimer();
        this.tellEnd(taskId).catch((error) => this.logger.error('transferFinished', error));
      }
      return result;
    } finally {
      this.passDataMap.delete(taskId);
    }
  }

  /**
   * Asked twice, as a printer that doesn't hear of the end gives the whole print up. But a printer that was paused since
   * might take it for "go on".
   */
  private tellEnd(taskId: string): Promise<unknown> {
    const { ext } = this;
    const tell = () => ext.apis!.transferFinished({ params: { taskId, clientId: ext.clientId } });
    return tell().catch((error) => {
      const { id, currentStatus = '' } = shownPrintOf(ext);
      if (id === taskId && toMachineState(currentStatus) === 'PAUSE_PROCESS') throw error;
      return tell();
    });
  }

  /** Waits for a file that the phone is still making, and asks the printer to wait, too. */
  private async lookFor(taskId: string, look: () => Promise<boolean>): Promise<boolean> {
    for (let count = 1; !(await look()); count++) {
      if (this.runs.isStopped(taskId)) return false;
      if (count % LOOKS_BETWEEN_RESETS === 0) this.keepWaiting(taskId);
      if (count >= MAX_LOOKS) return false;
      await sleep(LOOK_MS);
    }
    return true;
  }

  private keepWaiting(taskId: string): void {
    this.ext.apis!.resetWaitCount({ params: { taskId } }).catch(() => undefined);
  }

  async multiplyUploadPass(folder: string, taskId: string): Promise<RunResult> {
    const files = filesOf(this.ext);
    const sent = this.passDataMap.get(taskId) ?? new Set<string>();
    let names: string[] = [];
    const list = async () => {
      const found = await this.askPhone(() => files.readdirSync(folder));
      names = newPasses(found.map(lastPart), sent);
      return names.length > 0;
    };
    if (!(await this.lookFor(taskId, list)) && !this.runs.isStopped(taskId)) {
      return failed('RIP TIME OUT PASSDATA NOT FOUND');
    }
    let looks = 0;
    while (!this.runs.isStopped(taskId)) {
      if (names.length > 0) looks = 0;
      for (const name of names) {
        const result = await this.uploadPassData(
          `${folder.replace(/\/+$/, '')}/${name}`,
          taskId,
          'pass_data',
        );
        if (result.code !== 0) return result;
        sent.add(name);
        if (result.data! >= 100) return SUCCESS;
      }
      // A slow phone may take long for the next pass. But if it has failed without a word, the printer must not wait for
      // ever.
      if (++looks % LOOKS_BETWEEN_RESETS === 0 && looks < MAX_LOOKS) this.keepWaiting(taskId);
      await sleep(LOOK_MS);
      await list();
    }
    return CANCELLED;
  }

  async uploadPassData(path: string, taskId: string, dataType: PrintDataType): Promise<RunResult> {
    const { ext } = this;
    const files = filesOf(ext);
    const pass = dataType === 'head' ? HEAD_PASS : passIndexOfFile(path);
    let looks = 0;
    for (let attempt = 1; attempt <= MAX_ATTEMPTS; ) {
      if (this.runs.isStopped(taskId)) return { ...CANCELLED, data: -1 };
      const content = await this.readData(path);
      const task = await ext.taskController.getTaskDetail(taskId);
      if (!task) {
        ext.taskController.updateCurrentTaskStatus(taskId, 'CANCEL_PROCESS');
        return { ...failed('TASK NOT FOUND'), data: -1 };
      }
      if (dataType === 'pass_data' && content.byteLength < (task.pdFileSize ?? 0)) {
        this.logger.log('PD Size Little', path, content.byteLength);
        if (++looks % GROWING_LOOKS === 0 && looks < MAX_GROWING_LOOKS) this.keepWaiting(taskId);
        await sleep(GROWING_MS);
        continue;
      }
      const progress = Math.floor((pass / (task.totalPdFileNum || 1)) * 100);
      const pause = sleep(ATTEMPT_MS);
      try {
        await this.sendPass(content, { taskId, dataType, pass });
        await ext.taskController.updadeTaskInfo(taskId, { transformProgress: progress });
        await files.removeSync(path).catch((error) => this.logger.warn('sent file stays', path, error));
        return { code: 0, msg: 'SUCCESS', data: progress };
      } catch (error) {
        if (this.runs.isStopped(taskId)) return { ...CANCELLED, data: -1 };
        attempt++;
        this.logger.error('Retry uploadPD times ', attempt, error);
        await pause;
      }
    }
    this.logger.warn(TOO_SLOW);
    this.runs.cancel(taskId).catch((error) => this.logger.error('cancelPVProcessing', error));
    return { ...failed(TOO_SLOW), data: -1 };
  }

  private readData(path: string): Promise<ArrayBuffer> {
    return this.askPhone(() => filesOf(this.ext).read2Buffer(path));
  }

  /** A phone that wakes up, or makes a long print, may lose an answer. That must not waste the film. */
  private async askPhone<T>(ask: () => Promise<T>): Promise<T> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await ask();
      } catch (error) {
        if (attempt === MAX_ATTEMPTS) throw error;
        this.logger.warn('no answer of the phone', error);
        await sleep(LOOK_MS);
      }
    }
  }

  private async sendPass(
    content: ArrayBuffer,
    { taskId, dataType, pass }: { taskId: string; dataType: PrintDataType; pass: number },
  ): Promise<void> {
    const { ext } = this;
    const apis = ext.apis!;
    const params = { taskId, dataType, clientId: ext.clientId, pass_index: pass };
    const data = new Blob([content], { type: 'application/octet-stream' });
    if (ext.useNewProtocol) {
      await this.sendFile(data, taskId, dataType === 'head' ? PrintFile.HEAD : `pdPass${pass}.pd`);
    }
    const reply = await apis.uploadPD(ext.useNewProtocol ? { params } : { params, data });
    if (!reply) throw new Error('the printer has not taken the file');
  }

  /** After the upload the printer works on the file for a while. Meanwhile it must not take the task for a lost one. */
  private async sendFile(data: Blob, taskId: string, name: string): Promise<void> {
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      await this.ext.apis!.uploadFile!({
        data,
        params: { filename: `${taskId}/${name}`, filetype: JOB_FILE },
        signal: this.runs.signalOf(taskId),
        onUploadProgress: ({ loaded = 0 }) => {
          if (loaded >= data.size) timer ??= setTimeout(() => this.keepWaiting(taskId), REPLY_MS);
        },
      });
    } finally {
      clearTimeout(timer);
    }
  }
}
