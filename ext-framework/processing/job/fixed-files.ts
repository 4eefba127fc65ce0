import { pageState } from '@/common/page-state';
import { askAgainIfEmpty, succeeds } from '@/common/timing';
import { hasWhole, replaceWhole } from '@/common/whole-file';
import { contentAt, contentOf, isSameContent } from '@/gcode/job/file-content';
import { isOfEarlierPage } from '@/gcode/job/preparation-queue';
import { isUnowned } from '@/gcode/job/unowned-program';
import type { FileHelper } from '../../contract/file-service';
import { JobFile, type PreparedJob } from './prepared-job';

const RECORD = 'task/prepared.json';
/** So far the time of a file may be ahead of the clock. */
const ROUNDING_MS = 2000;
/** The phone's clock was set back since a file of that time was written. */
export const isAheadOfClock = (writtenAt: number): boolean => writtenAt > Date.now() + ROUNDING_MS;

/** What is known of the files that lie in "task/" itself. */
interface Known {
  /** By name: the contents that the app's preparations have left. */
  left: Partial<Record<string, string>>;
  /** The folder of the job that they belong to, whichever machine's it is. */
  job?: string;
  /** The names of what a preparation is making: when the app ends meanwhile, half of it may lie there. */
  making?: readonly string[];
  /** The last program of the native side. */
  native?: NativeProgram;
}

interface NativeProgram {
  content?: string;
  /** When it was written. */
  time?: number;
  /** The one that was asked to send it; until then, the first whose job somebody has asked about since. */
  machine: string;
  isUnsent?: boolean;
}

const modelOf = (machine: string) => machine.slice(0, machine.lastIndexOf('/'));

/** The user may choose another machine of the model for it until it is sent, then only one without a design of its own. */
const isForAnother = ({ machine, isUnsent }: NativeProgram, asked: string, own?: PreparedJob) =>
  isUnsent || !own?.design ? modelOf(machine) !== modelOf(asked) : machine !== asked;

/** By the phone's file service, which all machines share. */
const knownFiles = pageState('fixed-job-files', () => new WeakMap<FileHelper, Promise<Known>>());

/**
 * The files of a job where the phone's kit and the native screens know them: in "task/" itself. The programs of all
 * machines are made there, and the native side writes some by itself.
 */
export class FixedFiles {
  constructor(private readonly ext: { readonly fileHelper: FileHelper; readonly appDataPath: string }) {}

  path(name: string): string {
    return `${this.ext.appDataPath}/task/${name}`;
  }

  /** The name of a file that lies there, by any form of its path. */
  nameOf(path: string): string | undefined {
    const { appDataPath } = this.ext;
    const local = path.startsWith(`${appDataPath}/`) ? path.slice(appDataPath.length + 1) : path;
    return /^task\/([^/]+)$/.exec(local)?.[1];
  }

  /**
   * Belongs ahead of a preparation, which makes the second names anew, and behind one that has failed. Answers as `note`
   * does.
   */
  async clear(names: readonly string[], making: readonly string[] = []): Promise<boolean> {
    const { fileHelper } = this.ext;
    let isKept = false;
    try {
      for (const name of names) await fileHelper.emptyAppDirSync(this.path(name), true);
    } finally {
      // What the phone does not remove is not sent either.
      isKept = await this.note(names, { making });
    }
    return isKept;
  }

  /**
   * Remembers what a preparation has left. It goes on unless what it makes is told anew. Answers whether the next start of
   * the app will know it, too: on a full phone that finds what was noted before.
   */
  async note(
    names: readonly string[],
    { job, making }: Pick<Known, 'job' | 'making'> = {},
  ): Promise<boolean> {
    const known = await this.known();
    if (names.includes(JobFile.program)) known.job = job;
    if (making) known.making = making;
    for (const name of names) known.left[name] = await this.leftBy(job, name);
    return this.save(known);
  }

  /** By the copy in the job's folder: the native side may have written another one in its place since. */
  private async leftBy(job: string | undefined, name: string): Promise<string | undefined> {
    const copied = job && (await this.contentOf(name, job));
    return copied ? contentAt(await this.timeOf(name), copied) : this.contentOf(name);
  }

  /** The folder of the job that was made last, and how long its program was. */
  async lastJob(): Promise<{ folder?: string; size: number }> {
    const { job, left } = await this.known();
    return { folder: job, size: Number.parseInt(left[JobFile.program] ?? '', 10) };
  }

  /**
   * Which of the files the native side has written itself; none without the first one, the program. They are meant
   * for the machine that is asked to send them, and not for another one that has a job of its own.
   */
  async findNative(names: readonly string[], machine: string, own?: PreparedJob): Promise<string[]> {
    const known = await this.known();
    const [program = '', ...others] = names;
    const content = await this.contentOf(program);
    if (content === undefined || isSameContent(content, known.left[program]) || isUnowned(content)) return [];
    if (await this.isOfOtherPage(program, content, machine)) return [];
    const { native } = known;
    const time = await this.timeOf(program);
    // The same text may have been written once more, for this machine.
    const isKnown = native !== undefined && isSameContent(content, native.content) && native.time === time;
    // Who has merely asked about it may not be the one that it is for.
    if (isKnown && (own || !native.isUnsent) && isForAnother(native, machine, own)) return [];
    if (!isKnown && program === JobFile.program) {
      known.native = { content, time, machine, isUnsent: true };
      await this.save(known);
    }
    const found = [program];
    for (const name of others) {
      const beside = await this.contentOf(name);
      if (beside !== undefined && !isSameContent(beside, known.left[name])) found.push(name);
    }
    return found;
  }

  /** What the native side has written for the machine is newer than all that it was sent. */
  async isNativeNew(machine: string): Promise<boolean> {
    const { native } = await this.known();
    return native?.isUnsent === true && native.machine === machine;
  }

  /** The machine is asked to send the program, which the native side has written. */
  async noteTaken(program: string, machine: string): Promise<void> {
    const known = await this.known();
    known.native = { content: await this.contentOf(program), time: await this.timeOf(program), machine };
    await this.save(known);
  }

  /** The app may be open in a second web view, too, which has made a job for another machine since. */
  private async isOfOtherPage(name: string, content: string, machine: string): Promise<boolean> {
    const { fileHelper, appDataPath } = this.ext;
    const told = await fileHelper.read2JSON<Known | null>(`${appDataPath}/${RECORD}`).catch(() => null);
    return isSameContent(content, told?.left?.[name]) && !told?.job?.startsWith(`${machine}/`);
  }

  /** Tells at once whether a file was written anew: a large one's checksum takes long. */
  async stampOf(name: string): Promise<string> {
    const file = await askAgainIfEmpty(() => this.ext.fileHelper.statFile(`task/${name}`));
    return `${file?.size} ${file?.mtimeMs}`;
  }

  private async timeOf(name: string): Promise<number | undefined> {
    return (await this.ext.fileHelper.statFile(`task/${name}`))?.mtimeMs;
  }

  /** On one wrong word that there is no such file, the job before would be burnt, or a new one lose its design. */
  private contentOf(name: string, folder = 'task/'): Promise<string | undefined> {
    const { fileHelper, appDataPath } = this.ext;
    return askAgainIfEmpty(() => contentOf(fileHelper, appDataPath, folder + name));
  }

  /** Unwritten, it lasts as long as the page. */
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
      // A failed reading is no empty record: a machine would get what was made for another. The next call reads anew.
      known.catch(() => knownFiles.delete(fileHelper));
    }
    return known;
  }

  private async readRecord(): Promise<Known> {
    const { fileHelper, appDataPath } = this.ext;
    const path = `${appDataPath}/${RECORD}`;
    const none: Known = { left: {} };
    // Without a record, what lies there counts for the native side's.
    if (!(await hasWhole(fileHelper, path))) return none;
    const known = await fileHelper.read2JSON<Known | null>(path).catch(() => null);
    // With one that can't be read it may have been made for another machine.
    return this.disownHalves(known?.left ? known : { ...none, making: Object.values(JobFile) });
  }

  /** What an earlier page was making when it ended is nobody's. The native side may have written others since. */
  private async disownHalves({ making = [], ...known }: Known): Promise<Known> {
    for (const name of making) {
      const time = (await this.timeOf(name)) ?? 0;
      const isEarlier = isOfEarlierPage(time) || isAheadOfClock(time);
      if (isEarlier) known.left[name] = await this.contentOf(name);
    }
    if (making.length > 0) await this.save(known);
    return known;
  }
}
