/*
 * Times how fast a stream of frames is cut back into single ones. The stream is 10,000 copies of
 * one frame, built once and shared by both sides. The baseline knows where each frame starts and
 * only copies and checks it, while the subject has to find the borders in pieces of 64 KiB.
 */
import { crc16 } from '@/common/crc16';
import { buildFrame } from '@/main/device/wire/frame';
import { FrameBuffer, splitFrames } from '@/main/device/wire/frame-buffer';
import type { Bench } from './measure';

const FRAMES = 10_000;
const PAYLOAD = 4096;
/** The size of the received pieces. Like those of a real connection, they don't end where a frame ends. */
const PIECE = 64 * 1024;

/**
 * Bytes wrap at 256, so position 37 holds 259 - 256 = 3.
 */
const payload = Uint8Array.from({ length: PAYLOAD }, (_, at) => at * 7);

export const bench: Bench = {
  title: '10,000 frames of 4 KiB, decoded from a stream, against copying and checking the same bytes',
  limit: 1.7,
  prepare() {
    const frame = buildFrame(payload);
    const stream = new Uint8Array(FRAMES * frame.length);
    for (let at = 0; at < stream.length; at += frame.length) stream.set(frame, at);
    return {
      baseline() {
        // `slice` copies the bytes, where `subarray` below only gives a view of them.
        for (let at = 0; at < stream.length; at += frame.length) crc16(stream.slice(at, at + frame.length));
      },
      subject() {
        const buffer = new FrameBuffer();
        let count = 0;
        for (let at = 0; at < stream.length; at += PIECE) {
          count += splitFrames(buffer, stream.subarray(at, at + PIECE)).length;
        }
        // Lost or surplus frames would make the time meaningless.
        if (count !== FRAMES) throw new Error(`${count} frames came through`);
      },
    };
  },
};
