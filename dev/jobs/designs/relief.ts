import { picture, type SampleDesign } from './design';

/** A coin: a raised rim, and in its field a dome with rays. The lower a place, the darker it is. */
function coin(x: number, y: number): number {
  const radius = Math.hypot(x - 0.5, y - 0.5) * 2;
  if (radius > 0.88) return 1;
  const rays = 0.18 * (1 + Math.cos(12 * Math.atan2(y - 0.5, x - 0.5)));
  if (radius > 0.5) return 0.1 + rays * Math.sin(((radius - 0.5) / 0.38) * Math.PI);
  return 0.15 + 0.8 * Math.sqrt(1 - (radius / 0.5) ** 2);
}

export const relief: SampleDesign = {
  title: 'Relief',
  mode: 'RELIEF_PROCESS',
  settings: { pathPlanning: 'auto' },
  items: [
    {
      element: picture('coin', { x: 60, y: 60, width: 40, height: 40 }, { pixelsPerMm: 10, lightness: coin }),
      processingType: 'RELIEF',
      params: {
        ...{ power: 70, speed: 200, repeat: 1, processingLightSource: 'blue', density: 50 },
        ...{ bitmapMode: 'grayscale', sliceNumber: 8, processAngle: 45 },
        ...{ zAxisMove: true, zLayers: 2, zDecline: 0.1 },
      },
    },
  ],
};
