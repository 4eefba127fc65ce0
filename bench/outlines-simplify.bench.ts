/*
 * Compares simplifying 1,000 outlines with merely parsing and rounding them through `svgpath`.
 * Both sides start from the same path strings, so the ratio shows what the simplifying adds to the
 * reading.
 */
import svgpath from 'svgpath';
import { simplifyPath } from '@/main/hotfix/workers/kernels/path-simplify';
import type { Bench } from './measure';

const POINTS = 100;

export const bench: Bench = {
  title: '1,000 outlines simplified against only reading and rounding them',
  limit: 2,
  rounds: 15,
  prepare() {
    const outlines = Array.from({ length: 1000 }, (_, outline) => {
      const points = Array.from({ length: POINTS }, (_, at) => {
        const angle = (2 * Math.PI * at) / POINTS;
        // The radius swings between 17 and 23 in five waves. The outline's index shifts them, so
        // that the shapes differ.
        const radius = 20 + 3 * Math.sin(5 * angle + outline);
        return `${radius * Math.cos(angle)} ${radius * Math.sin(angle)}`;
      });
      return `M${points.join('L')}Z`;
    });
    return {
      baseline: () => outlines.map((outline) => svgpath(outline).round(3).toString()),
      subject: () => outlines.map((outline) => simplifyPath(outline, 0.05, 0, 3)),
    };
  },
};
