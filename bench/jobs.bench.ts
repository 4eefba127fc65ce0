import { createDesign, type DesignItem, FakePlatform } from '@/gcode/job/fake-platform';
import { rectPathData } from '@/gcode/job/svg';
import { GcodeGeneratorService } from '@/gcode/service';
import type { Bench } from './measure';

const ELEMENTS = 2000;

/** A single job only takes a few milliseconds, which other work on the computer would distort. */
const JOBS = 10;

/** With settings of its own, each becomes an element of the job. */
const shape = (_: unknown, at: number): DesignItem => {
  const box = { x: (at % 100) * 2, y: Math.floor(at / 100) * 2, width: 1, height: 1 };
  return {
    element: { id: `shape${at}`, ...box, path: rectPathData(box) },
    processingType: 'VECTOR_ENGRAVING',
    params: { power: 1 + at / 100, speed: 100, repeat: 1, processingLightSource: 'blue' },
  };
};

export const bench: Bench = {
  title: `preparing a job of ${2 * ELEMENTS} vector elements against one of ${ELEMENTS}`,
  // Twice as many should take twice as long.
  limit: 2.9,
  prepare() {
    const design = (length: number) => createDesign(Array.from({ length }, shape));
    const [small, large] = [design(ELEMENTS), design(2 * ELEMENTS)];
    // The files are dropped: a disk, or the garbage collector, would add more than the preparation takes.
    const platform = new FakePlatform();
    platform.fs.writeData = async () => {};
    const generator = new GcodeGeneratorService(platform);
    const generate = async (context: ReturnType<typeof createDesign>) => {
      for (let job = 0; job < JOBS; job++) {
        await generator.generateGcode({ deviceType: 'SabloMax', type: 'process', ...context });
      }
    };
    return { baseline: () => generate(small), subject: () => generate(large) };
  },
};
