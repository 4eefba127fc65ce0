import { type GreyImage, WHITE } from './grey-image';

/** The layers of a relief, top down: the darker a place, the more of them burn it. */
export function* reliefLayers({ width, height, data }: GreyImage, count: number): Generator<GreyImage> {
  for (let layer = 1; layer <= count; layer++) {
    const isBurnt = (level: number) => Math.round((1 - level / WHITE) * count) >= layer;
    yield { width, height, data: data.map((level) => (isBurnt(level) ? 0 : WHITE)) };
  }
}
