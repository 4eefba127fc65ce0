import { readFile } from 'node:fs/promises';
import { readSpot } from '../kit/height-spot';
import { decodePng } from '../kit/png';
import type { NativeService, PhoneContext } from '../service';

/** Measures how thick the material is, by photos of a spot of light. */
export function heightKit({ files }: PhoneContext): NativeService {
  const measure = async ([photo]: [string]) => {
    const height = readSpot(await decodePng(await readFile(files.onDisk(photo))));
    return height === undefined ? { code: 1, message: 'no spot' } : { code: 0, data: { measure_z: height } };
  };
  /** The real kit first moves the head near the material. In the simulation the spot can be seen from anywhere. */
  const approach = () => ({ code: 0 });
  return {
    measurement_lr320: measure,
    lr340MeasureLOCALSync: measure,
    lr360MeasureLOCALSync: measure,
    lr320CoincideMeasure: approach,
    lr340AutoFocusSync: approach,
    lr360AutoFocusSync: approach,
  };
}
