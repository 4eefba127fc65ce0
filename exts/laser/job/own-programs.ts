import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { jobFiles } from './job-files';

const { gcodePath, borderPath } = GcodeFileLayout;
type ProgramPath = typeof gcodePath | typeof borderPath;

const KEY = Symbol.for('last-preparations');

/**
 * When the last preparation has written each program. Every extension is built with a copy of this module of its
 * own, so the record is the page's.
 */
const page = globalThis as { [KEY]?: Partial<Record<ProgramPath, number>> };

/**
 * The programs that were made for one machine. All machines have theirs made at the same paths, and while the
 * user looks at one job that of another machine may be made. So each machine keeps a copy.
 */
export class OwnPrograms {
  constructor(private readonly ext: SabloMaxDevice) {}

  /** Runs a preparation that queues itself, and keeps what it has made. */
  async generate<T>(paths: readonly ProgramPath[], prepare: () => Promise<T>): Promise<T> {
    // The queue runs the three one behind the other: no other machine's preparation comes between.
    const [, result] = await Promise.all([
      prepareExclusively(() => this.clear(paths)),
      prepare(),
      prepareExclusively(() => this.keep(paths)),
    ]);
    return result;
  }

  /** A preparation that fails must not leave the program of an earlier job. */
  async clear(paths: readonly ProgramPath[]): Promise<void> {
    for (const path of paths) {
      await this.remove(this.shared(path));
      await this.remove(this.own(path));
    }
  }

  /** Belongs behind a preparation, before the next one. */
  async keep(paths: readonly ProgramPath[]): Promise<void> {
    for (const path of paths) {
      const writtenAt = await this.writtenAt(path);
      if (writtenAt === undefined) continue;
      await this.ext.fileHelper.copy(this.shared(path), this.own(path));
      page[KEY] = { ...page[KEY], [path]: writtenAt };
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

  private async remove(path: string): Promise<void> {
    const { fileHelper } = this.ext;
    if (await fileHelper.exists(path)) await fileHelper.emptyAppDirSync(path, true);
  }

  private shared(path: ProgramPath): string {
    return `${this.ext.appDataPath}/${path}`;
  }

  private own(path: ProgramPath): string {
    const { appDataPath, snResourcePath } = this.ext;
    return `${appDataPath}/${snResourcePath.tarDir}own-${path.replace('task/', '')}`;
  }
}
