import { type Bytes, composeFrame, FrameType } from '../wire/frame';

/*
 * Packets of the file stream, each the payload of one frame:
 *
 *   window request  01 | channel | offset, 40 bits | length, 24 bits
 *   data            81 | channel | offset, 40 bits | data
 *
 * Who receives the file asks for the next window, who sends it answers with data.
 */
export const WINDOW_REQUEST = 0x01;
export const DATA = 0x81;

const DATA_AT = 7;
const WINDOW_REQUEST_LENGTH = 10;

function writeHead(packet: Uint8Array, type: number, channel: number, offset: number): void {
  packet[0] = type;
  packet[1] = channel;
  packet[2] = offset / 2 ** 32;
  new DataView(packet.buffer, packet.byteOffset).setUint32(3, offset % 2 ** 32);
}

export function buildWindowRequest(channel: number, offset: number, length: number): Bytes {
  return composeFrame(WINDOW_REQUEST_LENGTH, FrameType.STREAM, (packet) => {
    writeHead(packet, WINDOW_REQUEST, channel, offset);
    packet.set([length >> 16, (length >> 8) & 0xff, length & 0xff], DATA_AT);
  });
}

export function buildDataPacket(channel: number, offset: number, data: Uint8Array): Bytes {
  return composeFrame(DATA_AT + data.length, FrameType.STREAM, (packet) => {
    writeHead(packet, DATA, channel, offset);
    packet.set(data, DATA_AT);
  });
}

export function readOffset(packet: Uint8Array): number {
  return packet.subarray(2, DATA_AT).reduce((offset, byte) => offset * 256 + byte, 0);
}

export function readWindowLength(packet: Uint8Array): number {
  return (packet[7]! << 16) | (packet[8]! << 8) | packet[9]!;
}

export function readData(packet: Bytes): Bytes {
  return packet.subarray(DATA_AT);
}
