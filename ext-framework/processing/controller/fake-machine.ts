/*
 * Builds a fake extension for tests of job processing, with a real controller, job tasks and
 * prepared jobs on top of it. Files live in a map, and requests to the machine succeed at once
 * unless a test passes its own. A test acts through `controller`, changes the machine's state with
 * `report`, and looks at `disk` or the mocked requests afterwards.
 */
import { vi } from 'vitest';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import { createFakeExt, type FakeExtOptions } from '../../core/fake-ext';
import { JobTasks } from '../job/job-tasks';
import { PreparedJobs } from '../job/prepared-jobs';
import { BaseProcessManager } from '../process-manager/process-manager';
import { runGuarded } from './machine-requests';
import { ProcessController } from './process-controller';
import type { GuardedRequest, JobMachine, ProcessingExt } from './processing-ext';

/**
 * Passes all checks and runs the action with a request that does nothing.
 */
const allowed: GuardedRequest = (onAllowed) => onAllowed(async () => undefined);

/** A request that the named check of the model refuses. */
export const refusedBy =
  (checkName: string): GuardedRequest =>
  async (_, onRefused) => {
    // The refusal is handled before the result is returned, and the action for the allowed case is
    // never called.
    await onRefused(checkName);
    return { code: -1, key: checkName, message: 'refused' };
  };

/**
 * Paths are computed from `id` on each read, so they follow a changed id. An empty id gives
 * "/app/task/gcode.txt", and "T1" gives "/app/task/T1/gcode.txt".
 */
class TaskFiles {
  constructor(public id = '') {}
  get gcodeRoot() {
    return `task/${this.id && `${this.id}/`}`;
  }
  get gcodeRootPath() {
    return `/app/${this.gcodeRoot}`;
  }
  get originalDataPath() {
    return `${this.gcodeRootPath}originalData`;
  }
  get gcode() {
    return `${this.gcodeRootPath}gcode.txt`;
  }
  get border() {
    return `${this.gcodeRootPath}border.txt`;
  }
  get preview() {
    return `${this.gcodeRootPath}preview.png`;
  }
}

/** The requests that the fake machine gets after its checks. */
interface FakeRequests {
  cancelUploadGCode(): Promise<unknown>;
  cancelProcessing: GuardedRequest;
  pauseProcessing: GuardedRequest;
  startWalkBorder(program: string): Promise<unknown>;
  replaceWalkBorder(program: string): Promise<unknown>;
  stopWalkBorder(): Promise<void>;
}

export interface FakeMachineOptions extends FakeExtOptions {
  files?: Record<string, string>;
  machine?: Partial<JobMachine & FakeRequests>;
}

/**
 * The requests are looked up on the extension at each call, so a test can still replace them after
 * the machine is made.
 */
class FakeJob extends BaseProcessManager<ProcessingExt & FakeRequests> {
  override doPauseProcess = () => runGuarded(this.ext.pauseProcessing);
  override doCancelProcess = () => runGuarded(this.ext.cancelProcessing);
  override doCancelUpload = () => this.ext.cancelUploadGCode();
}

/** An extension with its controller, on a phone whose files lie in a map. Its machine allows and does everything. */
export function createFakeMachine({ files = {}, machine, definition, ...options }: FakeMachineOptions = {}) {
  // Keys are whole paths, as in "/app/task/T1/gcode.txt".
  const disk = new Map(Object.entries(files));
  const fileHelper = {
    exists: async (path: string) => disk.has(path),
    // Takes a path without the leading "/app/", unlike the other methods, and adds it for the
    // lookup.
    statFile: async (path: string) => {
      const text = disk.get(`/app/${path}`);
      return text === undefined ? undefined : { size: text.length };
    },
    // The text serves as its own checksum, so two files match exactly when their texts are equal.
    calculateMd5: async (path: string) => disk.get(path),
    writeData: async (path: string, text: string) => void disk.set(path, text),
    read2JSON: async (path: string) => JSON.parse(disk.get(path)!),
    copy: async (source: string, target: string) => void disk.set(target, disk.get(source)!),
    // A path without a file is returned as it is, so a test can pass a program's text in place of
    // a path.
    readGcode: async (path: string) => disk.get(path) ?? path,
    read2Str: async (path: string) => disk.get(path)!,
    // The two methods for clearing folders leave the map as it is, so files of earlier tasks stay
    // readable.
    emptyAppDirSync: async () => undefined,
    deleteDictory: async () => undefined,
  };
  let current = new TaskFiles();
  let made = 0;
  const taskManager = {
    get tempTask() {
      return new TaskFiles();
    },
    getTask: () => current,
    // Replaces the current task, so `getTask` returns the new one from then on. Ids count up
    // within one fake machine: "T1", "T2".
    createTask: () => {
      current = new TaskFiles(`T${++made}`);
      return current;
    },
    checkTaskExist: vi.fn(),
  };
  const ext = createFakeExt({
    definition: { id: 'SabloMax', ...definition },
    deviceContext: {
      fileHelper,
      zqm: { activeGcodeGenerate: async () => undefined },
      messageEventNames: { SendToMessageCenter: 'SendToMessageCenter' },
    },
    appContext: { utils: { storage: () => ({ get() {}, set() {} }), taskManager }, t: (key: string) => key },
    parts: { tasks: (owner) => new JobTasks(owner), programs: (owner) => new PreparedJobs(owner) },
    ...options,
  }) as ProcessingExt & FakeRequests;
  // The caller's `machine` comes last, so `{ pauseProcessing: refusedBy('x') }` replaces only that
  // request and the others still succeed.
  Object.assign(ext, {
    uploadGCode: allowed,
    cancelUploadGCode: vi.fn(async () => undefined),
    cancelProcessing: allowed,
    pauseProcessing: allowed,
    restartProcessing: allowed,
    startWalkBorder: vi.fn(async () => undefined),
    replaceWalkBorder: vi.fn(async () => undefined),
    stopWalkBorder: vi.fn(async () => undefined),
    ...machine,
  });
  ext.processManager = new FakeJob(ext);
  const frame: ProcessingExt['frame'] = {
    isRunning: false,
    mayRun: false,
    start: (program) => ext.startWalkBorder(program),
    replace: (program) => ext.replaceWalkBorder(program),
    makeRoom: () => ext.stopWalkBorder(),
    abandon: () => ext.stopWalkBorder(),
    // Withdraws the order for the frame before stopping it, while `makeRoom` and `abandon` only
    // stop it.
    end() {
      ext.orders.withdraw('frame');
      return ext.stopWalkBorder();
    },
  };
  // Defined on the object itself, so it would also hide a getter of that name in the class.
  Object.defineProperty(ext, 'frame', { value: frame });
  // Created after the requests, the process manager and the frame are in place, so the controller
  // finds them from its first moment.
  const controller = new ProcessController(ext);
  ext.processing = controller as never;
  // Asking the machine for its info gives the last report, so a test decides the answer by calling
  // `report` first.
  ext.initDeviceInfo = async () => ext.deviceInfo;
  // Fields in `info` are spread last, so a `currentStatus` there would win over `word`.
  const report = (word: string, info: object = {}) => {
    ext.deviceInfo = { currentStatus: word as ReportedState, ...info };
  };
  report('IDLE', { snCode: 'A1', connected: true });
  ext.connected = true;
  return { ext, controller, disk, report, taskManager };
}
