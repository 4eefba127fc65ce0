import svgpath from 'svgpath';
import { simplifyPath } from '@/main/hotfix/workers/kernels/path-simplify';
import type { Bench } from './measure';

const POINTS = 100;

export const bench: Bench = {
  title: '10,000 outlines simplified against only reading and rounding them',
  limit: 1.5,
  rounds: 3,
  prepare() {
    const outlines = Array.from({ length: 10_000 }, (_, outline) => {
      const points = Array.from({ length: POINTS }, (_, at) => {
        const angle = (2 * Math.PI * at) / POINTS;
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
