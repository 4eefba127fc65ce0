import { pageState } from '@/common/page-state';
import { allEnded, askAgainIfEmpty, succeeds } from '@/common/timing';
import { hasWhole, replaceWhole } from '@/common/whole-file';
import { contentAt, contentOf, isDamaged, isSameContent } from '@/gcode/job/file-content';
import { isOfEarlierPage } from '@/gcode/job/preparation-queue';
import { disownProgram, isUnowned } from '@/gcode/job/unowned-program';
import type { FileHelper } from '../../contract/file-service';
import { localPath } from './job-folder';
import { JobFile, type PreparedJob } from './prepared-job';

const RECORD = 'task/prepared.json';
/** By rounding, the time of a file may be ahead of the clock by this much. */
const ROUNDING_MS = 2000;
/** Whether the phone's clock was set back since the file was written. */
export const isAheadOfClock = (writtenAt: number): boolean => writtenAt > Date.now() + ROUNDING_MS;

/** What is known of the files in "task/" itself. */
interface Known {
  /** The contents that the app's own preparations have left, by file name. */
  left: Partial<Record<string, string>>;
  /** The folder of the job to which the files belong. It may be a job for any machine. */
  job?: string;
  /** The names of the files that a preparation is writing. If the app ends meanwhile, they may be incomplete. */
  making?: readonly string[];
  /** The last program that the native side has written. */
  native?: NativeProgram;
}

interface NativeProgram {
  content?: string;
  /** The time when it was written. */
  time?: number;
  /** The machine that was asked to send the program. Until then, the first one that was asked about its job since. */
  machine: string;
  isUnsent?: boolean;
  /** The app has removed it for a preparation of its own. */
  isReplaced?: boolean;
}

const modelOf = (machine: string) => machine.slice(0, machine.lastIndexOf('/'));

/**
 * Until it is sent, the user may choose another machine of the model for the program. After that, only a machine without a
 * design of its own may get it.
 */
const isForAnother = ({ machine, isUnsent }: NativeProgram, asked: string, own?: PreparedJob) =>
  isUnsent || !own?.design ? modelOf(machine) !== modelOf(asked) : machine !== asked;

/** Belongs to the phone's file service, which all machines share. */
const knownFiles = pageState('fixed-job-files', () => new WeakMap<FileHelper, Promise<Known>>());

/**
 * The files of a job in "task/" itself, where the phone's kit and the native screens expect them. The programs of all
 * machines are made there, and the native side writes some by itself.
 */
export class FixedFiles {
  constructor(private readonly ext: { readonly fileHelper: FileHelper; readonly appDataPath: string }) {}

  path(name: string): string {
    return `${this.ext.appDataPath}/task/${name}`;
  }

  /** The name of a file in "task/", from any form of its path. Undefined for other files. */
  nameOf(path: string): string | undefined {
    return /^task\/([^/]+)$/.exec(localPath(path, this.ext.appDataPath))?.[1];
  }

  /**
   * To be called before a preparation, with the names of the files that it writes as `making`, and after one that has
   * failed. Answers the same as `note`.
   */
  async clear(names: readonly string[], making: readonly string[] = []): Promise<boolean> {
    const { fileHelper } = this.ext;
    let isKept = false;
    try {
      await allEnded(names.map((name) => fileHelper.emptyAppDirSync(this.path(name), true)));
    } finally {
      // Also noted if the phone can't remove a file, so that it isn't sent.
      isKept = await this.note(names, { making });
    }
    return isKept;
  }

  /**
   * Notes what a preparation has left. Without `making`, the preparation is still running. Answers whether the note could be
   * stored: on a full phone, the next start of the app finds the one before.
   */
  async note(
    names: readonly string[],
    { job, making }: Pick<Known, 'job' | 'making'> = {},
  ): Promise<boolean> {
    const known = await this.known();
    if (names.includes(JobFile.program)) {
      known.job = job;
      if (known.native) known.native.isReplaced = true;
    }
    if (making) known.making = making;
    await allEnded(
      names.map(async (name) => {
        known.left[name] = await this.leftBy(job, name);
      }),
    );
    return this.save(known);
  }

  /** Uses the copy in the job's folder, as the native side may have written another file since. */
  private async leftBy(job: string | undefined, name: string): Promise<string | undefined> {
    const copied = job && (await this.contentOf(name, job));
    if (!copied) return this.contentOf(name);
    const file = await this.ext.fileHelper.statFile(`task/${name}`);
    // Another file's time doesn't belong to this content: with it, that file would count as damaged.
    return contentAt(file?.size === Number.parseInt(copied, 10) ? file.mtimeMs : undefined, copied);
  }

  /** The folder of the job that was made last, and the content of its program. */
  async lastJob(): Promise<{ folder?: string; content?: string }> {
    const { job, left } = await this.known();
    return { folder: job, content: left[JobFile.program] };
  }

  /**
   * The files that the native side has written itself. Empty if the first one, the program, is not among them. They are
   * meant for the machine that is asked to send them, not for another one that has a job of its own.
   */
  async findNative(names: readonly string[], machine: string, own?: PreparedJob): Promise<string[]> {
    const known = await this.known();
    const [program = '', ...others] = names;
    const content = await this.contentOf(program);
    if (content === undefined || isSameContent(content, known.left[program]) || isUnowned(content)) return [];
    if (await this.isOfOtherPage(program, content, machine)) return [];
    const { native } = known;
    const time = await this.timeOf(program);
    // The native side may have written the same text again, for this machine.
    const isKnown = native !== undefined && isSameContent(content, native.content) && native.time === time;
    // If a machine was only asked about its job, the program may be meant for another one.
    if (isKnown && (own || !native.isUnsent) && isForAnother(native, machine, own)) return [];
    if (!isKnown && program === JobFile.program) {
      known.native = { content, time, machine, isUnsent: true };
      await this.save(known);
    }
    const contents = await Promise.all(others.map((name) => this.contentOf(name)));
    const isNative = (name: string, at: number) =>
      contents[at] !== undefined && !isSameContent(contents[at], known.left[name]);
    return [program, ...others.filter(isNative)];
  }

  /** Whether the native side has written a program for the machine that was not sent yet. */
  async isNativeNew(machine: string): Promise<boolean> {
    const { native } = await this.known();
    return native?.isUnsent === true && native.machine === machine;
  }

  /** Whether the program that the native side has written for the machine is gone, though the app has not removed it. */
  async isNativeLost(name: string, machine: string): Promise<boolean> {
    const { native } = await this.known();
    if (native?.machine !== machine || native.isReplaced) return false;
    return !(await askAgainIfEmpty(() => this.ext.fileHelper.statFile(`task/${name}`)));
  }

  /** Notes that the machine was asked to send the program of the native side. */
  async noteTaken(program: string, machine: string): Promise<void> {
    const known = await this.known();
    known.native = { content: await this.contentOf(program), time: await this.timeOf(program), machine };
    await this.save(known);
  }

  /** The app may also be open in a second web view, which has made a job for another machine since. */
  private async isOfOtherPage(name: string, content: string, machine: string): Promise<boolean> {
    const { fileHelper, appDataPath } = this.ext;
    const told = await fileHelper.read2JSON<Known | null>(`${appDataPath}/${RECORD}`).catch(() => null);
    return isSameContent(content, told?.left?.[name]) && !told?.job?.startsWith(`${machine}/`);
  }

  /** Shows whether a file was written again. For a large file a checksum would take long. */
  async stampOf(name: string): Promise<string> {
    const file = await askAgainIfEmpty(() => this.ext.fileHelper.statFile(`task/${name}`));
    return `${file?.size} ${file?.mtimeMs}`;
  }

  private async timeOf(name: string): Promise<number | undefined> {
    return (await this.ext.fileHelper.statFile(`task/${name}`))?.mtimeMs;
  }

  /**
   * Asked again if the file seems to be missing: after a wrong answer, the job before would be burnt, or a new one would
   * lose its design.
   */
  private contentOf(name: string, folder = 'task/'): Promise<string | undefined> {
    const { fileHelper, appDataPath } = this.ext;
    return askAgainIfEmpty(() => contentOf(fileHelper, appDataPath, folder + name));
  }

  /** If the record can't be stored, it is kept until the page is closed. */
  private save(known: Known): Promise<boolean> {
    const { fileHelper, appDataPath } = this.ext;
    const write = (path: string) => fileHelper.writeData(path, JSON.stringify(known));
    return succeeds(replaceWhole(fileHelper, `${appDataPath}/${RECORD}`, write));
  }

  private known(): Promise<Known> {
    const { fileHelper } = this.ext;
    let known = knownFiles.get(fileHelper);
    if (!known) {
      known = this.readRecord();
      knownFiles.set(fileHelper, known);
      // A failed reading must not count as an empty record: a machine could get a program for another one. So the next call
      // reads again.
      known.catch(() => knownFiles.delete(fileHelper));
    }
    return known;
  }

  private async readRecord(): Promise<Known> {
    const { fileHelper, appDataPath } = this.ext;
    const path = `${appDataPath}/${RECORD}`;
    const none: Known = { left: {} };
    // Without a record, the files count as written by the native side.
    if (!(await hasWhole(fileHelper, path))) return none;
    const known = await fileHelper.read2JSON<Known | null>(path).catch(() => null);
    // If the record can't be read, the files may have been made for another machine, so they are treated as incomplete.
    return this.disownHalves(known?.left ? known : { ...none, making: Object.values(JobFile) });
  }

  /**
   * Files that an earlier page was writing when it ended are not sent to any machine, nor a program that was damaged since.
   * The native side may have written others since.
   */
  private async disownHalves({ making = [], ...known }: Known): Promise<Known> {
    const found = await this.contentOf(JobFile.program);
    const noted = [known.left[JobFile.program], known.native?.content];
    if (noted.some((content) => isDamaged(found, content))) {
      // It would pass for a new program of the native side. And if it is one, the job before must not be sent instead.
      await disownProgram(this.ext.fileHelper, this.ext.appDataPath);
      known.job = undefined;
    }
    for (const name of making) {
      const time = (await this.timeOf(name)) ?? 0;
      const isEarlier = isOfEarlierPage(time) || isAheadOfClock(time);
      if (isEarlier) known.left[name] = await this.contentOf(name);
    }
    if (making.length > 0) await this.save(known);
    return known;
  }
}
