import { encodePng } from '@/sim/phone/kit/png';
import { OWN_LAYERS } from './print-design';

/** In pixels. */
const SIDE = 100;

/** The layers as the project keeps them, each with a picture that is white where its ink goes. */
export function ownLayers(): Promise<{ inkType: string; mask: string }[]> {
  return Promise.all(
    Object.entries(OWN_LAYERS).map(async ([inkType, { until, isAcross }]) => {
      const data = new Uint8Array(SIDE * SIDE * 4).fill(255);
      for (let pixel = 0; pixel < SIDE * SIDE; pixel++) {
        const share = (isAcross ? pixel % SIDE : Math.floor(pixel / SIDE)) / SIDE;
        if (share >= until) data.fill(0, pixel * 4, pixel * 4 + 3);
      }
      const png = await encodePng({ width: SIDE, height: SIDE, channels: 4, data });
      return { inkType, mask: `data:image/png;base64,${png.toString('base64')}` };
    }),
  );
}
