import { pageState } from '@/common/page-state';
import type { GenerateResult } from '@/gcode/context';
import type { JobDataParser } from '@/gcode/job/data-parser';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { ElementGroup } from '@/gcode/job/types';
import type { DeviceInfo } from '../../contract/device-info';
import type { FileHelper } from '../../contract/file-service';
import { machineFolder } from '../../core/files/machine-folder';
import { isProcessingState } from '../../core/job/processing-state';

const { gcodePath, borderPath } = GcodeFileLayout;
type ProgramPath = typeof gcodePath | typeof borderPath;

/** When each program was written, as far as preparations have done it. */
const preparedAt = pageState<Partial<Record<ProgramPath, number>>>('last-preparations', () => ({}));

interface Machine {
  readonly id: string;
  readonly appDataPath: string;
  readonly fileHelper: FileHelper;
  readonly deviceInfo: DeviceInfo;
  /** The last job is run once more. */
  readonly againProcess?: boolean;
  /** The design that was parsed last. */
  dataParser?: JobDataParser;
}

/** What is asked of a job once its program is made. The elements themselves may take much memory. */
export interface JobDesign {
  processMode: string;
  /** A `WorkingType`. */
  workingType?: number;
  elementsData: readonly Pick<ElementGroup, 'processingParams'>[];
}

const designOf = ({ processMode, workingType, elementsData }: JobDataParser): JobDesign => ({
  processMode,
  workingType,
  elementsData: elementsData.map(({ processingParams }) => ({ processingParams })),
});

/**
 * The programs that were made for one machine. All machines have theirs made at the same paths, and while the
 * user looks at one job that of another machine may be made. So each machine keeps a copy.
 */
export class OwnPrograms {
  private prepared?: JobDesign;
  private sent?: JobDesign;

  constructor(private readonly ext: Machine) {}

  /**
   * The design of the job that the machine is at, else of the one that is sent next. A frame that was made since
   * has another. Absent for programs that were made elsewhere.
   */
  get design(): JobDesign | undefined {
    const isSent = isProcessingState(this.ext) || this.ext.againProcess;
    return (isSent && this.sent) || this.prepared;
  }

  /** Belongs behind the transfer's packing. */
  noteSent(): void {
    this.sent = this.prepared;
  }

  /** Runs a generator that queues itself, and keeps what it makes of a project: the frame alone or both programs. */
  async generate(isFrameOnly: boolean, make: () => Promise<GenerateResult>): Promise<GenerateResult> {
    const paths = isFrameOnly ? [borderPath] : [gcodePath, borderPath];
    // The queue runs the three one behind the other: no other machine's preparation comes between.
    const clearing = prepareExclusively(() => this.clear(paths));
    const making = make().then((result) => {
      this.ext.dataParser = result.dataParser;
      return result;
    });
    const keeping = prepareExclusively(() => this.take(paths, making));
    const [result] = await Promise.all([keeping, clearing]);
    return { ...result, border: this.own(borderPath) };
  }

  /** Keeps what a preparation makes, unless it fails or its result says that it has. */
  async take<T>(
    paths: readonly ProgramPath[],
    preparing: Promise<T>,
    isMade: (result: T) => boolean = () => true,
  ): Promise<T> {
    let hasProgram = false;
    try {
      const result = await preparing;
      hasProgram = isMade(result);
      return result;
    } finally {
      await (hasProgram ? this.keep(paths) : this.clear(paths));
    }
  }

  /** Belongs ahead of a preparation and behind one that has failed: the machine then has no program. */
  async clear(paths: readonly ProgramPath[]): Promise<void> {
    const { fileHelper } = this.ext;
    if (paths.includes(gcodePath)) this.prepared = undefined;
    for (const path of paths) {
      const own = this.fullPath(this.own(path));
      if (await fileHelper.exists(own)) await fileHelper.emptyAppDirSync(own, true);
      this.mark(path, await this.writtenAt(path));
    }
  }

  /** Belongs behind a preparation, ahead of the next one. */
  async keep(paths: readonly ProgramPath[]): Promise<void> {
    for (const path of paths) {
      const writtenAt = await this.writtenAt(path);
      if (writtenAt === undefined || writtenAt === preparedAt[path]) continue;
      await this.ext.fileHelper.copy(this.fullPath(path), this.fullPath(this.own(path)));
      this.mark(path, writtenAt);
      const { dataParser } = this.ext;
      if (path === gcodePath) this.prepared = dataParser && designOf(dataParser);
    }
  }

  /** The text of the kept program; empty without one. */
  async read(path: ProgramPath): Promise<string> {
    const { fileHelper } = this.ext;
    const own = this.fullPath(this.own(path));
    return (await fileHelper.exists(own)) ? fileHelper.read2Str(own) : '';
  }

  /**
   * The full path of the machine's program, if there is one. To be asked while nothing is being prepared. What
   * was written without a preparation is meant for whoever asks.
   */
  async find(path: ProgramPath): Promise<string | undefined> {
    const writtenAt = await this.writtenAt(path);
    const isPrepared = writtenAt === undefined || writtenAt === preparedAt[path];
    if (!isPrepared && path === gcodePath) this.prepared = undefined;
    const found = this.fullPath(isPrepared ? this.own(path) : path);
    return (await this.ext.fileHelper.exists(found)) ? found : undefined;
  }

  private async writtenAt(path: ProgramPath): Promise<number | undefined> {
    return (await this.ext.fileHelper.statFile(path))?.mtimeMs;
  }

  private mark(path: ProgramPath, writtenAt?: number): void {
    preparedAt[path] = writtenAt;
  }

  private fullPath(path: string): string {
    return `${this.ext.appDataPath}/${path}`;
  }

  private own(path: ProgramPath): string {
    return `${machineFolder(this.ext)}/own-${path.replace('task/', '')}`;
  }
}
