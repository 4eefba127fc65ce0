import { askTwice } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isOtherCurrent } from '../../core/state/current-machine';
import { memoryBeside } from '../../core/state/memory-beside-storage';
import { JobFile } from './prepared-job';

type Ext = Pick<DeviceExtBase, 'appContext' | 'deviceInfo' | 'fileHelper' | 'id' | 'instanceId' | 'storage'>;

interface Known<Head> {
  mounted?: Head;
  /** The program that lay there when the head was exchanged, and the head of before. */
  last?: { writtenAt?: number; head: Head };
}

interface Options {
  /** By another name it tells the same of something else that a program depends on. */
  name?: string;
  /** Pages keep the jobs of each machine by themselves, the native side has one program for all. */
  scope?: 'machine' | 'model';
}

interface Notes {
  known: Known<unknown>;
  following: Promise<void>;
}

/**
 * For which laser head the program was made that the native side has left. It chooses the powers by the head that it
 * knows, and may send the program of before once more. The head may also be exchanged while the app is closed, or be that
 * of another machine, to which the user has turned.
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
      // Former versions kept all notes by machine.
      known: { ...(storage.get<object | null>(key) ?? storage.get<object | null>(this.machineKey)) },
      following: Promise.resolve(),
    };
    all.set(key, notes);
    return notes as Notes & { known: Known<Head> };
  }

  /** The native side knows the head of the current machine alone. */
  private get isUntold(): boolean {
    return this.isOfModel && isOtherCurrent(this.ext);
  }

  /**
   * Belongs ahead of telling the native side of a head: what it writes from then on is for that one. Also where a machine
   * becomes the current one.
   */
  follow(head: Head | undefined): Promise<void> {
    if (this.isUntold) return Promise.resolve();
    const { notes } = this;
    const since = Date.now();
    // Several may read the head at once: none of them knows it before its program is known, too.
    const followed = notes.following.then(() => this.take(head, since));
    // While the phone does not tell of the program, the head counts as new.
    notes.following = followed.catch(() => undefined);
    return notes.following;
  }

  private async take(head: Head | undefined, since: number): Promise<void> {
    const { known } = this.notes;
    const before = known.mounted;
    if (head === undefined || head === before) return;
    if (before !== undefined) {
      const writtenAt = await askTwice(() => this.readTime());
      // What the phone has written before it answers is for the new one. Its clock may have been set back since the last.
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
