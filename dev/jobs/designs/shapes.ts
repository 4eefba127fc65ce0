import { rectPathData } from '@/gcode/job/svg';
import { outline, type SampleDesign } from './design';

const TAG = 'M15 15H65V45H15Z';
const HOLE = 'M19 30A2.5 2.5 0 1 0 24 30A2.5 2.5 0 1 0 19 30Z';
const STAR = 'M46 19L49.2 26.6L57.4 27.3L51.2 32.7L53 40.7L46 36.4L39 40.7L40.8 32.7L34.6 27.3L42.8 26.6Z';

/** A tag of 50 x 30 mm with a hole and a star, and a strip to try the power on. */
export const shapes: SampleDesign = {
  title: 'Shapes',
  mode: 'LASER_PLANE',
  settings: { pathPlanning: 'auto' },
  items: [
    outline('tag', TAG, 'VECTOR_CUTTING', { power: 80, speed: 8 }),
    outline('hole', HOLE, 'VECTOR_CUTTING', { power: 80, speed: 8 }),
    outline('star', STAR, 'VECTOR_ENGRAVING', { power: 30, speed: 60 }),
    ...[10, 25, 40, 60, 80, 100].map((power, at) =>
      outline(
        `power${power}`,
        rectPathData({ x: 15 + at * 8.4, y: 52, width: 8, height: 8 }),
        'VECTOR_ENGRAVING',
        { power, speed: 60 },
      ),
    ),
  ],
};
