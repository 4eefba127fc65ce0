import { calderProcess } from '../../calder/config/process';

/** For both editions. `crossX` is the distance between the laser and the red cross along X, in mm. */
export function calderProProcess(crossX: number) {
  const process = calderProcess({
    time: {
      cylinder: { vectorAccel: 150, bitmapAccel: 145, thresholdAngle: 91 },
      lowPower: { vectorAccel: 46, bitmapAccel: 46, thresholdAngle: 175 },
      other: { vectorAccel: 1000, bitmapAccel: 3000, thresholdAngle: 91 },
    },
    crossX,
    lowLight: (power) => power / 5,
  });
  return {
    ...process,
    powerMapOffset: { ...process.powerMapOffset, 2: { x: 0, y: 0 } },
    screenPrintLowLightPower: { 5: 5, 10: 5, 20: 5, 40: 5 },
  };
}
