import { askAgainIfEmpty } from '@/common/timing';
import type { GenerateResult } from '@/gcode/context';
import type { JobDataParser } from '@/gcode/job/data-parser';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { DeviceInfo } from '../../contract/device-info';
import type { FileHelper } from '../../contract/file-service';
import { PREPARED_FOLDER } from '../../contract/prepared-files';
import { machineFolder } from '../../core/files/machine-folder';
import { isProcessingState } from '../../core/job/processing-state';
import type { ToldOfJob } from '../../core/state/told-of-job';
import { FixedFiles } from './fixed-files';
import { openJob, readJobText, reopenJob } from './job-folder';
import { areJobsLeft, leaveJobs, prepareJob, whileUnderWay } from './jobs-under-way';
import { DESIGN, designOf, type JobDesign, JobFile, NO_PROGRAM, type PreparedJob } from './prepared-job';
import { copyFilesIfPresent, removeOldFiles } from './task-files';

const { program, frame, preview } = JobFile;
export const JOB_FILES: readonly string[] = [program, frame, preview];

interface Machine {
  readonly id: string;
  readonly appDataPath: string;
  readonly fileHelper: FileHelper;
  readonly deviceInfo: DeviceInfo;
  /** The last job is run once more. */
  readonly againProcess?: boolean;
  readonly processing: { setIsRepeatProcess(isRepeat: boolean): void };
  /** The design that was parsed last. */
  dataParser?: JobDataParser;
}

interface HeldJob {
  names?: readonly string[];
  /** What the native side has told of it. */
  told?: ToldOfJob<unknown>;
}

/**
 * The jobs and frames that are made for one machine. The kit writes those of all machines to the same place. So each
 * preparation clears it first, and gives what it has made a folder of its own before the next one begins.
 */
export class PreparedJobs {
  /** The job that the machine is sent next. */
  prepared?: PreparedJob;
  /** That of its last task. */
  sent?: PreparedJob;
  private judged?: PreparedJob;
  private framed?: PreparedJob;
  /** One of the native side, which may have written a newer one since. */
  private outdated?: PreparedJob;
  /** A new job was begun since the start of the page: when it could not be made, the one before it is not sent either. */
  private hasBegunNew = false;
  private count = 0;
  /** By the names of their programs. */
  private readonly holds = new Set<{ program: string }>();
  private readonly fixed: FixedFiles;

  constructor(private readonly ext: Machine) {
    this.fixed = new FixedFiles(ext);
  }

  /**
   * The design of the job that the machine is at, else of the one that is sent next. A frame that was made since
   * has another. Absent for programs that were made elsewhere.
   */
  get design(): JobDesign | undefined {
    const isSent = isProcessingState(this.ext) || this.ext.againProcess;
    return (this.judged ?? ((isSent && this.sent) || this.prepared))?.design;
  }

  /** Runs checks of the last task's job, whatever is prepared meanwhile. */
  async judgeSent(check: () => Promise<unknown>): Promise<void> {
    const { sent } = this;
    this.judged = sent;
    try {
      await check();
    } finally {
      if (this.judged === sent) this.judged = undefined;
    }
  }

  // What is made.

  /** Makes the machine's next job. When that fails it has none, not even the one before. */
  prepare<T>(make: () => Promise<T>): Promise<T> {
    return prepareJob(async () => {
      await this.clear(JOB_FILES);
      const { result, job } = await this.keep(JOB_FILES, make());
      this.prepared = job;
      return result;
    });
  }

  /** Runs a generator that queues itself, and keeps what it makes of a project: the job with its frame, or a frame. */
  async generate(isFrameOnly: boolean, make: () => Promise<GenerateResult>): Promise<GenerateResult> {
    const names = isFrameOnly ? [frame] : JOB_FILES;
    // The queue runs the three one behind the other: no other machine's preparation comes between.
    const clearing = prepareExclusively(() => this.clear(names));
    const making = make().then((result) => {
      this.ext.dataParser = result.dataParser;
      return result;
    });
    /** Beside files of the job before, what was made could be either. */
    const isMade = () => Promise.all([making, clearing]).then(([result]) => result);
    const keeping = prepareExclusively(async () => {
      const made = await this.keep(names, isMade());
      this[isFrameOnly ? 'framed' : 'prepared'] = made.job;
      return made;
    });
    const made = Promise.all([keeping, clearing]);
    const [{ result, job }] = await (isFrameOnly ? made : whileUnderWay(made));
    return { ...result, border: job.folder + frame };
  }

  /** A frame that was made by itself: it belongs to no job. */
  async noteFrame(): Promise<void> {
    await this.fixed.note([frame]);
  }

  /**
   * An earlier job becomes the next one again, by what copies its files to "task/". The checks go by its own design, and
   * without its files nothing is sent in its place.
   */
  bringBack(folder: string, copy: () => Promise<void>, others: readonly string[] = []): Promise<void> {
    const names = [...JOB_FILES, ...others];
    return prepareJob(async () => {
      const { design } = await this.open(folder);
      await this.clear(names);
      const { job } = await this.keep(names, copy(), () => design);
      this.prepared = job;
    });
  }

  /** The user has gone: the next one gets nothing of his. */
  forget(): void {
    // Not in turn: another machine's job may still be made for minutes.
    this.ext.processing.setIsRepeatProcess(false);
    // What the phone does not remove is not sent either.
    prepareExclusively(() => this.clear(JOB_FILES, [])).catch(() => undefined);
  }

  private get parsedDesign(): JobDesign | undefined {
    const { dataParser } = this.ext;
    return dataParser && designOf(dataParser);
  }

  private async clear(names: readonly string[], making = names): Promise<void> {
    if (names.includes(program)) {
      this.leaveBefore();
      this.ext.processing.setIsRepeatProcess(false);
    }
    const isKept = await this.fixed.clear(names, making);
    // The next start of the app would send the job before this one.
    if (!isKept && names.includes(program)) await this.makeRoom();
  }

  /** What could not be made or kept whole is removed: it would pass for a program of the native side. */
  private async keep<T>(names: readonly string[], making: Promise<T>, findDesign = () => this.parsedDesign) {
    let design: JobDesign | undefined;
    try {
      const result = await making;
      design = findDesign();
      const job = await this.store(names, await this.makeRoom(), design);
      if (await this.isReplaced(job.folder, design)) throw new Error(NO_PROGRAM);
      // Until then a new start of the app knows of no job.
      await this.fixed.note(names, { job: job.folder, making: [] });
      return { result, job };
    } catch (error) {
      const isOfOther = await this.isReplaced('task/', design).catch(() => false);
      await this.fixed.clear(isOfOther ? names.filter((name) => name !== program) : names);
      throw error;
    }
  }

  /** The user has turned to another machine, whose program the native side has written in the same place since. */
  private async isReplaced(folder: string, design?: JobDesign): Promise<boolean> {
    if (!areJobsLeft() || design?.programSize === undefined) return false;
    const file = await askAgainIfEmpty(() => this.ext.fileHelper.statFile(folder + program));
    return file !== undefined && file.size !== design.programSize;
  }

  /** The folder of another job. Those of earlier ones go: whoever sends a job has copied it into its task. */
  private async makeRoom(): Promise<string> {
    const { fileHelper, appDataPath } = this.ext;
    const { root } = this;
    const used = [await this.own(), this.framed].map((job) => job?.folder);
    const isOld = (name: string) => !used.includes(`${root}/${name}/`);
    await removeOldFiles(fileHelper, `${appDataPath}/${root}`, isOld);
    return `${root}/${Date.now()}-${++this.count}/`;
  }

  private async store(names: readonly string[], folder: string, design?: JobDesign): Promise<PreparedJob> {
    const { fileHelper, appDataPath } = this.ext;
    // Writing makes the folder, which copying may not.
    await fileHelper.writeData(`${appDataPath}/${folder}${DESIGN}`, JSON.stringify(design ?? null));
    await copyFilesIfPresent(fileHelper, names, this.fixed.path(''), `${appDataPath}/${folder}`);
    return { folder, design };
  }

  // What is sent.

  /**
   * Belongs ahead of an order's checks: while they ask the machine, the native side may write the program of another one
   * in the same place, and tell of it. To be released when the order has its task, or is over.
   */
  async hold(ordered: AbortSignal, { names = JOB_FILES, told }: HeldJob = {}): Promise<() => void> {
    const hold = { program: names[0]! };
    const releaseTold = told?.hold();
    const release = () => {
      this.holds.delete(hold);
      releaseTold?.();
    };
    // A job that is run once more has its own files.
    if (this.ext.againProcess) return release;
    try {
      const written = await this.fixed.stampOf(hold.program);
      await prepareExclusively(async () => {
        await this.takeNative(names, written);
        ordered.throwIfAborted();
        this.holds.add(hold);
      });
      return release;
    } catch (error) {
      release();
      throw error;
    }
  }

  /**
   * The job that the machine is asked to send, by the names of its files: its own, or what the native side has
   * written since. To be asked within the queue of preparations.
   */
  async take(names = JOB_FILES): Promise<PreparedJob> {
    const [program] = names;
    if (!this.isHeld(names)) await this.takeNative(names, await this.fixed.stampOf(program!));
    const job = await this.own();
    if (!job || job === this.outdated || !(await this.has(job, program!))) throw new Error(NO_PROGRAM);
    if (job.written && job.written === (await this.fixed.stampOf(program!)))
      await this.fixed.noteTaken(program!, this.root);
    return job;
  }

  /** Fails when something else lies there by now than at the time of the stamp. */
  private async takeNative(names: readonly string[], written: string): Promise<void> {
    const native = await this.fixed.findNative(names, this.root, await this.own());
    if (native.length === 0) return;
    // The job before takes up room, and must not go in place of one that a full phone could not copy.
    this.leaveBefore();
    const job = await this.store(native, await this.makeRoom());
    if ((await this.fixed.stampOf(native[0]!)) !== written) throw new Error(NO_PROGRAM);
    this.prepared = { ...job, written };
  }

  private isHeld([program]: readonly string[]): boolean {
    return [...this.holds].some((hold) => hold.program === program);
  }

  /** The native side tells of a new job: where it has written that itself, the design of the one before no longer counts. */
  noteNative(): Promise<void> {
    return prepareExclusively(async () => {
      const [written] = await this.findNative(JOB_FILES);
      if (written) this.leaveBefore();
    });
  }

  /**
   * The machine becomes the current one. While the job of another one is still being made, what the native side writes for
   * this one can get lost: the job before must not go in its place. That may still run, and is not forgotten.
   */
  noteTurn(): void {
    if (!leaveJobs()) return;
    const { prepared, holds } = this;
    if (prepared && !prepared.design && holds.size === 0) this.outdated = prepared;
  }

  private leaveBefore(): void {
    this.prepared = undefined;
    this.hasBegunNew = true;
  }

  /**
   * Where the file lies that the path means for this machine, if there is one: in "task/" that of another machine may
   * lie by now.
   */
  async find(path: string = GcodeFileLayout.gcodePath): Promise<string | undefined> {
    const name = this.fixed.nameOf(path);
    if (!name) return path;
    return prepareExclusively(async () => {
      const [native] = await this.findNative([name]);
      // Another machine's job may take its place before it is sent: the one before must not go instead.
      if (native === program && (await this.fixed.isNativeNew(this.root))) this.leaveBefore();
      if (native) return path;
      const job = await this.own();
      return job && (await this.has(job, name)) ? job.folder + name : undefined;
    });
  }

  read(path: string): Promise<string> {
    return readJobText(this.ext, path);
  }

  open(folder: string): Promise<PreparedJob> {
    return openJob(this.ext, folder);
  }

  private async findNative(names: readonly string[]): Promise<string[]> {
    return this.isHeld(names) ? [] : this.fixed.findNative(names, this.root, await this.own());
  }

  private has({ folder }: PreparedJob, name: string): Promise<boolean> {
    return this.ext.fileHelper.exists(`${this.ext.appDataPath}/${folder}${name}`);
  }

  /** After a new start of the page, the job that was prepared last before it. */
  private async own(): Promise<PreparedJob | undefined> {
    if (this.prepared || this.hasBegunNew) return this.prepared;
    const { folder, size } = await this.fixed.lastJob();
    if (folder?.startsWith(`${this.root}/`)) this.prepared = await reopenJob(this.ext, folder, size);
    return this.prepared;
  }

  private get root(): string {
    return `${PREPARED_FOLDER}/${machineFolder(this.ext)}`;
  }
}
