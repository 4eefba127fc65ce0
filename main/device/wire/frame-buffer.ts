import { createLogger } from '@/main/bridge/logger';
import { type Bytes, HEADER_LENGTH, parseFrame, readFrameHeader } from './frame';

const logger = createLogger('[FrameBuffer]');

const MAGIC_HIGH = 0xba;
const MAGIC_LOW = 0xbe;

/** Where the first frame in `held` begins, and its whole size, of which a part may still be on its way. */
function locateFrame(held: Uint8Array): { begin: number; size: number } | undefined {
  let begin = held.indexOf(MAGIC_HIGH);
  while (begin >= 0 && held[begin + 1] !== MAGIC_LOW) begin = held.indexOf(MAGIC_HIGH, begin + 1);
  if (begin < 0) return undefined;
  const frame = held.subarray(begin);
  const length = frame.length < HEADER_LENGTH ? 0 : readFrameHeader(frame).length;
  return { begin, size: HEADER_LENGTH + length };
}

/** Cuts the byte stream of a connection into whole frames. */
export class FrameBuffer {
  private bytes: Bytes;
  private start = 0;
  private end = 0;

  constructor(capacity = 200 * 1024) {
    this.bytes = new Uint8Array(capacity);
  }

  /** Number of bytes held. */
  get position(): number {
    return this.end - this.start;
  }

  append(bytes: Uint8Array): void {
    const capacity = this.bytes.length;
    if (this.position + bytes.length > capacity) {
      const { position } = this;
      logger.error('FrameBuffer append overflow', {
        position,
        dataLength: bytes.length,
        bufferLength: capacity,
      });
      this.clear();
      if (bytes.length > capacity) return;
    }
    if (this.end + bytes.length > capacity) {
      this.bytes.copyWithin(0, this.start, this.end);
      this.end -= this.start;
      this.start = 0;
    }
    this.bytes.set(bytes, this.end);
    this.end += bytes.length;
  }

  /** A copy of the next whole frame. Bytes in front of its magic are dropped. */
  getNextFrame(): Bytes | null {
    if (this.position < HEADER_LENGTH) return null;
    const held = this.bytes.subarray(this.start, this.end);
    const found = locateFrame(held);
    this.start += found?.begin ?? held.length;
    if (!found || found.size > this.position) return null;
    this.start += found.size;
    return held.slice(found.begin, found.begin + found.size);
  }

  clear(): void {
    this.start = 0;
    this.end = 0;
  }

  dispose(): void {
    this.bytes = new Uint8Array(0);
    this.clear();
  }
}

/**
 * The payloads of all frames that `bytes` completes. Frames that lie whole in `bytes` are not copied: their payloads are
 * views of it. A bad frame makes the call fail; the buffer then is ready for the next bytes.
 */
export function splitFrames(buffer: FrameBuffer, bytes: Bytes): Bytes[] {
  const frames: Bytes[] = [];
  let rest = bytes;
  while (buffer.position === 0 && rest.length >= HEADER_LENGTH) {
    const found = locateFrame(rest);
    rest = rest.subarray(found?.begin ?? rest.length);
    if (!found || found.size > rest.length) break;
    frames.push(rest.subarray(0, found.size));
    rest = rest.subarray(found.size);
  }
  if (rest.length) {
    buffer.append(rest);
    for (let frame = buffer.getNextFrame(); frame; frame = buffer.getNextFrame()) frames.push(frame);
  }
  return frames.map(parseFrame);
}
