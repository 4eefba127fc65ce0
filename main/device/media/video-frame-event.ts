import * as z from 'zod';
import { defineEvent } from '@/main/device-src-bridge/core/notifications';

const videoFrame = z.object({
  camera: z.string(),
  seq: z.number(),
  byteLength: z.number(),
  dataB64: z.string(),
});

export type VideoFrame = z.infer<typeof videoFrame>;

/** Sends one frame to the native side, which decodes and shows it. */
export const publishVideoFrame = defineEvent({
  name: 'cm420VideoFrame',
  domain: 'cm420',
  description: 'One H.264 frame of the live camera picture, Base64 encoded',
  payload: videoFrame,
});
