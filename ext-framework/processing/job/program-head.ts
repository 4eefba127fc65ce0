import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { JobFile } from './prepared-job';

interface Known<Head> {
  mounted?: Head;
  /** The program that lay there when the head was exchanged, and the head of before. */
  last?: { writtenAt?: number; head: Head };
}

/**
 * For which laser head the program was made that the native side has left. It chooses the powers by the head that it
 * knows, and may send the program of before once more. The head may also be exchanged while the app is closed.
 */
export class ProgramHead<Head extends string | number> {
  private known?: Known<Head>;
  private following: Promise<unknown> = Promise.resolve();

  /** By another name it tells the same of something else that a program depends on. */
  constructor(
    private readonly ext: Pick<DeviceExtBase, 'deviceInfo' | 'fileHelper' | 'storage'>,
    private readonly name = 'programHead',
  ) {}

  private get key(): string {
    return `${this.name}:${this.ext.deviceInfo.snCode ?? ''}`;
  }
  private recall(): Known<Head> {
    this.known ??= { ...this.ext.storage.get<Known<Head> | null | undefined>(this.key) };
    return this.known;
  }

  /** Belongs ahead of telling the native side of a head: what it writes from then on is for that one. */
  follow(head: Head | undefined): Promise<void> {
    // Several may read the head at once: none of them knows it before its program is known, too.
    const followed = this.following.then(() => this.take(head));
    this.following = followed.catch(() => undefined);
    return followed;
  }

  private async take(head: Head | undefined): Promise<void> {
    const known = this.recall();
    const before = known.mounted;
    if (head === undefined || head === before) return;
    known.mounted = head;
    if (before !== undefined) {
      const writtenAt = await this.readTime().catch(() => undefined);
      if (writtenAt !== known.last?.writtenAt) known.last = { writtenAt, head: before };
    }
    this.ext.storage.set(this.key, known);
  }

  async isForAnother(head: Head | undefined): Promise<boolean> {
    await this.following;
    const { last } = this.recall();
    return last?.writtenAt !== undefined && last.head !== head && last.writtenAt === (await this.readTime());
  }

  private async readTime(): Promise<number | undefined> {
    return (await this.ext.fileHelper.statFile(`task/${JobFile.program}`))?.mtimeMs;
  }
}
