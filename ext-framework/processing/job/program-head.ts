import type { FileHelper } from '../../contract/file-service';
import { JobFile } from './prepared-job';

/**
 * For which laser head the program was made that the native side has left. It chooses the powers by the head that it
 * knows, and may send the program of before once more.
 */
export class ProgramHead<Head extends string | number> {
  private mounted?: Head;
  private last?: { writtenAt?: number; head: Head };

  constructor(private readonly ext: { readonly fileHelper: Pick<FileHelper, 'statFile'> }) {}

  /** Belongs ahead of telling the native side of a head: what it writes from then on is for that one. */
  async follow(head: Head | undefined): Promise<void> {
    const before = this.mounted;
    if (head === undefined || head === before) return;
    this.mounted = head;
    if (before === undefined) return;
    const writtenAt = await this.readTime().catch(() => undefined);
    if (writtenAt !== this.last?.writtenAt) this.last = { writtenAt, head: before };
  }

  async isForAnother(head: Head | undefined): Promise<boolean> {
    const { last } = this;
    return last?.writtenAt !== undefined && last.head !== head && last.writtenAt === (await this.readTime());
  }

  private async readTime(): Promise<number | undefined> {
    return (await this.ext.fileHelper.statFile(`task/${JobFile.program}`))?.mtimeMs;
  }
}
