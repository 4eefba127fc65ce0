/*
 * Offers the camera kernels to callers of this worker as named operations. Each operation hands
 * its pixels to one kernel and wraps the result in an object for the reply. The RPC object has to
 * exist before the setup, since replyingWith needs it as well as the operations.
 */
import type { Point } from '@/canvas/geometry/types';
import { type AreaCorners, calibrateAgain, correctPicture } from './kernels/camera-correction';
import { findPrintAnchors, readCircleCode } from './kernels/printed-marks';
import { ReqIdWorkerRpc, replyingWith } from './req-id-rpc';
import { handingOver } from './worker-scope';

interface Size {
  width: number;
  height: number;
}

const operations = {
  /**
   * `points` are the four places where the marks should be. The reply contains the places where they were found, as JSON
   * text.
   */
  secondCalib({ rgbaArr, points, ...size }: Size & { rgbaArr: Uint8ClampedArray; points: Point[] }) {
    const calibrated = calibrateAgain({ ...size, data: rgbaArr }, points);
    // When the marks are not found the reply is a plain false, so callers must check for it before
    // they read the buffer.
    if (!calibrated) return false;
    const { pixels, marks } = calibrated;
    // The list takes the underlying ArrayBuffer, because a typed array itself is not transferable.
    return handingOver({ buffer: pixels, points: JSON.stringify(marks) }, [pixels.buffer]);
  },
  correctedImage({
    rgbaArr,
    thick,
    points,
  }: {
    rgbaArr: Uint8ClampedArray;
    thick: number;
    points: AreaCorners;
  }) {
    const buffer = correctPicture(rgbaArr, points, thick);
    return handingOver({ buffer }, [buffer.buffer]);
  },
  identifyCircleCode({ rgbArr, ...size }: Size & { rgbArr: Uint8Array }) {
    // The code is null when the picture shows none.
    return { code: readCircleCode({ ...size, data: rgbArr }) };
  },
  printMatchAnchorParam(picture: Size & { data: Uint8Array | Uint8ClampedArray }) {
    return { result: findPrintAnchors(picture) };
  },
};
export type CameraOperations = typeof operations;

const rpc = new ReqIdWorkerRpc();
rpc.setup(replyingWith(rpc, operations));
