/**
 * How a simulated camera sees the bed, and what its calibration says of that: a point of the bed lies `scale` pixels
 * for each mm from the middle of the picture, and more on material that comes nearer to the camera.
 */
export interface Optics {
  scale: number;
  /** The share by which the scale grows for each mm of material. */
  growth: number;
  width: number;
  height: number;
}

export interface Rings {
  /** Where the bed has its four marks, in mm: top left, top right, bottom right, bottom left. */
  rings: [x: number, y: number][];
}

export const BED = { width: 432, height: 339 };

export const farOptics: Optics & Rings = {
  scale: 5.6,
  growth: 0.004,
  width: 2592,
  height: 1944,
  rings: [
    [10, 10],
    [422, 10],
    [422, 329],
    [10, 329],
  ],
};
export const nearOptics: Optics = { scale: 12, growth: 0.01, width: 1200, height: 1600 };

export const pixelsPerMm = ({ scale, growth }: Optics, thickness: number) => scale * (1 + growth * thickness);
