import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { jobFiles } from './job-files';

const { gcodePath, borderPath } = GcodeFileLayout;
type ProgramPath = typeof gcodePath | typeof borderPath;

const KEY = Symbol.for('last-preparations');

/**
 * When each program was written, as far as preparations have done it. Every extension is built with a copy of this module of its
 * own, so the record is the page's.
 */
const page = globalThis as { [KEY]?: Partial<Record<ProgramPath, number>> };

/**
 * The programs that were made for one machine. All machines have theirs made at the same paths, and while the
 * user looks at one job that of another machine may be made. So each machine keeps a copy.
 */
export class OwnPrograms {
  constructor(private readonly ext: SabloMaxDevice) {}

  /** Runs a preparation that queues itself, and keeps what it makes. */
  async generate<T>(paths: readonly ProgramPath[], prepare: () => Promise<T>): Promise<T> {
    // The queue runs the three one behind the other: no other machine's preparation comes between.
    const clearing = prepareExclusively(() => this.clear(paths));
    const preparing = prepare();
    const keeping = prepareExclusively(() => this.take(paths, preparing));
    const [result] = await Promise.all([keeping, clearing]);
    return result;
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
    for (const path of paths) {
      if (await fileHelper.exists(this.own(path))) await fileHelper.emptyAppDirSync(this.own(path), true);
      this.mark(path, await this.writtenAt(path));
    }
  }

  /** Belongs behind a preparation, ahead of the next one. */
  async keep(paths: readonly ProgramPath[]): Promise<void> {
    for (const path of paths) {
      const writtenAt = await this.writtenAt(path);
      if (writtenAt === undefined || writtenAt === page[KEY]?.[path]) continue;
      await this.ext.fileHelper.copy(this.shared(path), this.own(path));
      this.mark(path, writtenAt);
    }
  }

  /** The text of the kept program; empty without one. */
  async read(path: ProgramPath): Promise<string> {
    const { fileHelper } = this.ext;
    return (await fileHelper.exists(this.own(path))) ? fileHelper.read2Str(this.own(path)) : '';
  }

  /**
   * The full path of the machine's program, if there is one. To be asked while nothing is being prepared. What
   * was written without a preparation is meant for whoever asks.
   */
  async find(path: ProgramPath): Promise<string | undefined> {
    const writtenAt = await this.writtenAt(path);
    const isPrepared = writtenAt === undefined || writtenAt === page[KEY]?.[path];
    const found = isPrepared ? this.own(path) : this.shared(path);
    return (await this.ext.fileHelper.exists(found)) ? found : undefined;
  }

  private async writtenAt(path: ProgramPath): Promise<number | undefined> {
    return (await jobFiles(this.ext).statFile(path))?.mtimeMs;
  }

  private mark(path: ProgramPath, writtenAt?: number): void {
    page[KEY] = { ...page[KEY], [path]: writtenAt };
  }

  private shared(path: ProgramPath): string {
    return `${this.ext.appDataPath}/${path}`;
  }

  private own(path: ProgramPath): string {
    const { appDataPath, snResourcePath } = this.ext;
    return `${appDataPath}/${snResourcePath.tarDir}own-${path.replace('task/', '')}`;
  }
}
