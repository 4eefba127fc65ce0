/*
 * Fills 4,000 ring-shaped islands twice over: the baseline hands them to `fillTriangles` one at a
 * time, the subject as one flat path of 8,000 contours. Both use the same contours, built before
 * the measuring.
 */
import type { Contour } from '@/canvas/path/outline';
import type { Bench } from './measure';

const ISLANDS = 4000;
const POINTS = 50;

function ring(x: number, y: number, radius: number): Contour {
  return Array.from({ length: POINTS }, (_, at) => {
    const angle = (2 * Math.PI * at) / POINTS;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  }).flat();
}

export const bench: Bench = {
  title: `filling a path of ${ISLANDS.toLocaleString('en')} islands with holes against the same ones one by one`,
  limit: 1.6,
  async prepare() {
    const { fillTriangles } = await import('@/canvas/path/fill-triangles');
    const islands = Array.from({ length: ISLANDS }, (_, at) => {
      // Rows of 64 with a step of 4, so island 65 lies at (4, 4). With a radius of 1.8 neighbours
      // stay 0.4 apart and never overlap.
      const [x, y] = [4 * (at % 64), 4 * Math.floor(at / 64)];
      // Both rings run the same way round, so only the even-odd rule leaves the inner one as a
      // hole.
      return [ring(x, y, 1.8), ring(x, y, 0.9)];
    });
    const path = islands.flat();
    return {
      baseline() {
        for (const island of islands) fillTriangles(island, 'evenodd');
      },
      subject: () => fillTriangles(path, 'evenodd'),
    };
  },
};
