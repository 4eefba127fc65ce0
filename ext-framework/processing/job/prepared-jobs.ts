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
  /** What the native side has told about the job. */
  told?: ToldOfJob<unknown>;
}

/**
 * The jobs and frames made for one machine. The phone's kit writes the files of all machines to the same place. So each
 * preparation first clears that place, and copies its result to a folder of its own before the next one begins.
 */
export class PreparedJobs {
  /** The job that the machine is sent next. */
  prepared?: PreparedJob;
  /** The job of the machine's last task. */
  sent?: PreparedJob;
  private judged?: PreparedJob;
  private framed?: PreparedJob;
  /** A job written by the native side, which may have written a newer one since. */
  private outdated?: PreparedJob;
  /** A new job was begun since the page was loaded. If that fails, the job before it is not sent in its place. */
  private hasBegunNew = false;
  private count = 0;
  /** The programs that orders are holding while their checks run: see `hold`. */
  private readonly holds = new Set<{ program: string }>();
  private readonly fixed: FixedFiles;

  constructor(private readonly ext: Machine) {
    this.fixed = new FixedFiles(ext);
  }

  /**
   * The design of the job that the machine works on, else of the one that is sent next. Not that of a frame made since then.
   * Absent for programs that were made elsewhere.
   */
  get design(): JobDesign | undefined {
    const isSent = isProcessingState(this.ext) || this.ext.againProcess;
    return (this.judged ?? ((isSent && this.sent) || this.prepared))?.design;
  }

  /** Runs checks for the job of the last task, even if another one is prepared meanwhile. */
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

  /** Makes the machine's next job. If that fails there is no next job: the one before is not sent instead. */
  prepare<T>(make: () => Promise<T>): Promise<T> {
    return prepareJob(async () => {
      await this.clear(JOB_FILES);
      const { result, job } = await this.keep(JOB_FILES, make());
      this.prepared = job;
      return result;
    });
  }

  /** Runs a generator that queues itself, and keeps its result: a job with its frame, or a frame alone. */
  async generate(isFrameOnly: boolean, make: () => Promise<GenerateResult>): Promise<GenerateResult> {
    const names = isFrameOnly ? [frame] : JOB_FILES;
    // The three steps follow each other in the queue of preparations, so nothing of another machine comes between them.
    const clearing = prepareExclusively(() => this.clear(names));
    const making = make().then((result) => {
      this.ext.dataParser = result.dataParser;
      return result;
    });
    /** If the files of the job before could not be cleared, nobody could tell them from the new ones. */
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

  /** Notes a frame that was made separately and belongs to no job. */
  async noteFrame(): Promise<void> {
    await this.fixed.note([frame]);
  }

  /**
   * Makes an earlier job the next one again; `copy` brings its files to "task/". The checks use that job's own design. If
   * its files are missing, nothing is sent in its place.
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

  /** The user has signed out: the next user must not send his job. */
  forget(): void {
    // Not queued, as the preparation of another machine's job may take minutes.
    this.ext.processing.setIsRepeatProcess(false);
    // Files that the phone fails to remove are not sent either.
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
    // Otherwise the next start of the app would send the job before this one.
    if (!isKept && names.includes(program)) await this.makeRoom();
  }

  /**
   * Copies what was made to a folder of its own. If it was not made or copied completely, its files are removed, as they
   * would pass for a program of the native side.
   */
  private async keep<T>(names: readonly string[], making: Promise<T>, findDesign = () => this.parsedDesign) {
    let design: JobDesign | undefined;
    try {
      const result = await making;
      design = findDesign();
      const job = await this.store(names, await this.makeRoom(), design);
      if (await this.isReplaced(job.folder, design)) throw new Error(NO_PROGRAM);
      // Before this note, a new start of the app finds no job.
      await this.fixed.note(names, { job: job.folder, making: [] });
      return { result, job };
    } catch (error) {
      const isOfOther = await this.isReplaced('task/', design).catch(() => false);
      await this.fixed.clear(isOfOther ? names.filter((name) => name !== program) : names);
      throw error;
    }
  }

  /**
   * Whether the user has turned to another machine, and the native side has written a program for that one in the same
   * place.
   */
  private async isReplaced(folder: string, design?: JobDesign): Promise<boolean> {
    if (!areJobsLeft() || design?.programSize === undefined) return false;
    const file = await askAgainIfEmpty(() => this.ext.fileHelper.statFile(folder + program));
    return file !== undefined && file.size !== design.programSize;
  }

  /** Names a folder for a new job and removes the old ones: each job that was sent has been copied to its task. */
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
    // Writing a file creates the folder, copying may not.
    await fileHelper.writeData(`${appDataPath}/${folder}${DESIGN}`, JSON.stringify(design ?? null));
    await copyFilesIfPresent(fileHelper, names, this.fixed.path(''), `${appDataPath}/${folder}`);
    return { folder, design };
  }

  // What is sent.

  /**
   * To be called before an order's checks: while they ask the machine, the native side may write the program of another job
   * in the same place. This keeps the ordered one. Call the result when the order has its task, or is over.
   */
  async hold(ordered: AbortSignal, { names = JOB_FILES, told }: HeldJob = {}): Promise<() => void> {
    const hold = { program: names[0]! };
    const releaseTold = told?.hold();
    const release = () => {
      this.holds.delete(hold);
      releaseTold?.();
    };
    // A job that is run again has files of its own.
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
   * The job to send to the machine: the one made here, or what the native side has written since. To be called within the
   * queue of preparations. `names` are those of the job's files, the program first.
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

  /** Takes over what the native side has written. Fails when the program has changed since `written`, its stamp, was read. */
  private async takeNative(names: readonly string[], written: string): Promise<void> {
    const native = await this.fixed.findNative(names, this.root, await this.own());
    if (native.length === 0) return this.leaveLost(names[0]!);
    // The job before takes up room. And if the phone is too full to copy the new one, the old one must not be sent instead.
    this.leaveBefore();
    const job = await this.store(native, await this.makeRoom());
    if ((await this.fixed.stampOf(native[0]!)) !== written) throw new Error(NO_PROGRAM);
    this.prepared = { ...job, written };
  }

  /**
   * The phone may have lost the next program of the native side before the app knew of it. The one before must not be burnt
   * instead.
   */
  private async leaveLost(name: string): Promise<void> {
    const { prepared } = this;
    if (!prepared?.written || !(await this.has(prepared, name))) return;
    if (await this.fixed.isNativeLost(name, this.root)) this.leaveBefore();
  }

  private isHeld([program]: readonly string[]): boolean {
    return [...this.holds].some((hold) => hold.program === program);
  }

  /** The native side has announced a new job. If it has also written the program itself, the job before no longer counts. */
  noteNative(): Promise<void> {
    return prepareExclusively(async () => {
      const [written] = await this.findNative(JOB_FILES);
      if (written) this.leaveBefore();
    });
  }

  /**
   * The user has turned to this machine. While a job for another machine is still being made, the program that the native
   * side writes for this one can get lost. Then the job before must not be sent instead. It is not deleted, as the machine
   * may still be running it.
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
   * Where this machine's own version of the file lies, if there is one. The file in "task/" may be that of another machine
   * by now.
   */
  async find(path: string = GcodeFileLayout.gcodePath): Promise<string | undefined> {
    const name = this.fixed.nameOf(path);
    if (!name) return path;
    return prepareExclusively(async () => {
      const [native] = await this.findNative([name]);
      // Another machine's job may overwrite the new program before it is sent. Then the job before must not be sent instead.
      if (native === program && (await this.fixed.isNativeNew(this.root))) this.leaveBefore();
      if (native) return path;
      const job = await this.own();
      return job && (await this.has(job, name)) ? job.folder + name : undefined;
    });
  }

  /** Tells the program that lies in "task/" now from the one of a job that was taken from there. */
  stampOf(name: string): Promise<string> {
    return this.fixed.stampOf(name);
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

  /** The next job. After a reload of the page it is the one that was prepared last before that. */
  private async own(): Promise<PreparedJob | undefined> {
    if (this.prepared || this.hasBegunNew) return this.prepared;
    const { folder, content } = await this.fixed.lastJob();
    if (folder?.startsWith(`${this.root}/`)) this.prepared = await reopenJob(this.ext, folder, content);
    return this.prepared;
  }

  private get root(): string {
    return `${PREPARED_FOLDER}/${machineFolder(this.ext)}`;
  }
}
