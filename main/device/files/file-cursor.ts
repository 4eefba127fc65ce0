import { concatBytes } from '@/common/bytes';
import type { Bytes } from '../wire/frame';

/**
 * Reads a file of any size in order, as fast as the browser delivers it, and holds no more than is asked for. Reading at
 * another offset starts again there.
 */
export class FileCursor {
  private reader: ReadableStreamDefaultReader<Bytes> | undefined;
  private position = 0;
  /** Bytes that the browser has delivered and that were not asked for yet. */
  private rest: Bytes = new Uint8Array();

  constructor(private readonly file: Blob) {}

  /** `length` bytes from `offset`, fewer only at the end of the file. */
  async read(offset: number, length: number): Promise<Bytes> {
    if (!this.reader || offset !== this.position) this.moveTo(offset);
    const parts = this.rest.length ? [this.rest] : [];
    let size = this.rest.length;
    while (size < length) {
      const { value } = await this.reader!.read();
      if (!value) break;
      parts.push(value);
      size += value.length;
    }
    const bytes = parts.length === 1 ? parts[0]! : concatBytes(parts);
    this.rest = bytes.subarray(length);
    this.position = offset + Math.min(length, size);
    return bytes.subarray(0, length);
  }

  close(): void {
    this.reader?.cancel().catch(() => {});
    this.reader = undefined;
  }

  private moveTo(offset: number): void {
    this.close();
    this.reader = this.file.slice(offset).stream().getReader();
    this.position = offset;
    this.rest = new Uint8Array();
  }
}
