import { askTwice } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isOtherCurrent } from '../../core/state/current-machine';
import { memoryBeside } from '../../core/state/memory-beside-storage';
import { JobFile } from './prepared-job';

type Ext = Pick<DeviceExtBase, 'appContext' | 'deviceInfo' | 'fileHelper' | 'id' | 'instanceId' | 'storage'>;

interface Known<Head> {
  mounted?: Head;
  /** The time of the program that existed when the head was exchanged, and the former head. */
  last?: { writtenAt?: number; head: Head };
}

interface Options {
  /** With another name, this follows something else on which a program depends. */
  name?: string;
  /** Pages keep the jobs of each machine separately, but the native side has one program for all machines of the model. */
  scope?: 'machine' | 'model';
}

interface Notes {
  known: Known<unknown>;
  following: Promise<void>;
}

/**
 * Finds out for which laser head the native side has made its program. The native side chooses the powers by the head that
 * it knows, and may send an older program again. The head may also be exchanged while the app is closed, or the user may
 * have switched to another machine with another head.
 */
export class ProgramHead<Head extends string | number> {
  constructor(
    private readonly ext: Ext,
    private readonly options: Options = {},
  ) {}

  private get isOfModel(): boolean {
    return this.options.scope !== 'machine';
  }
  private get key(): string {
    return this.isOfModel ? this.keyOf(this.ext.id) : this.machineKey;
  }
  private get machineKey(): string {
    return this.keyOf(this.ext.deviceInfo.snCode ?? '');
  }
  private keyOf(owner: string): string {
    return `${this.options.name ?? 'programHead'}:${owner}`;
  }
  private get notes(): Notes & { known: Known<Head> } {
    const { key } = this;
    const { storage } = this.ext;
    const all = memoryBeside<Notes>(storage);
    const notes = all.get(key) ?? {
      // Former versions stored all notes by machine.
      known: { ...(storage.get<object | null>(key) ?? storage.get<object | null>(this.machineKey)) },
      following: Promise.resolve(),
    };
    all.set(key, notes);
    return notes as Notes & { known: Known<Head> };
  }

  /** The native side only knows the head of the current machine. */
  private get isUntold(): boolean {
    return this.isOfModel && isOtherCurrent(this.ext);
  }

  /**
   * To be called before the native side is told about a head, as its programs are made for that head from then on. Also when
   * a machine becomes the current one.
   */
  follow(head: Head | undefined): Promise<void> {
    if (this.isUntold) return Promise.resolve();
    const { notes } = this;
    const since = Date.now();
    // Several callers may read the head at the same time. Each of them waits until the program is known, too.
    const followed = notes.following.then(() => this.take(head, since));
    // If the phone doesn't tell when the program was written, the head isn't stored, and counts as new the next time.
    notes.following = followed.catch(() => undefined);
    return notes.following;
  }

  private async take(head: Head | undefined, since: number): Promise<void> {
    const { known } = this.notes;
    const before = known.mounted;
    if (head === undefined || head === before) return;
    if (before !== undefined) {
      const writtenAt = await askTwice(() => this.readTime());
      // A program that was written since the call is for the new head. A time in the future means that the clock was set
      // back.
      const isNew = writtenAt !== undefined && writtenAt > since && writtenAt <= Date.now();
      if (!isNew && writtenAt !== known.last?.writtenAt) known.last = { writtenAt, head: before };
    }
    known.mounted = head;
    this.ext.storage.set(this.key, known);
  }

  async isForAnother(head: Head | undefined): Promise<boolean> {
    await this.follow(head);
    const { last } = this.notes.known;
    return last?.writtenAt !== undefined && last.head !== head && last.writtenAt === (await this.readTime());
  }

  private async readTime(): Promise<number | undefined> {
    return (await this.ext.fileHelper.statFile(`task/${JobFile.program}`))?.mtimeMs;
  }
}
