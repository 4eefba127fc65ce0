/*
 * Finds marks and holes in photos of the bed and corrects photos by what it found. Consistency
 * takes two calls in order: the first measures the shift by the holes and writes it to a file, the
 * second reads that file and moves a photo back by it. Results go to files, and the answer carries
 * a code.
 */
import { copyFile, readFile } from 'node:fs/promises';
import { findHoles, findMark, moveBack, paintSpots } from '../kit/bed-marks';
import { decodePng, encodePng } from '../kit/png';
import type { NativeService, PhoneContext } from '../service';

const SUCCESS = { code: 0 };
const FEWEST_HOLES = 20;

type MarkSearch = [
  path: string,
  width: number,
  height: number,
  left: number,
  right: number,
  top: number,
  bottom: number,
];

/** Reads the photos of a laser's bed. A simulated camera takes them from straight above already. */
export function bedPhotoKit({ files }: PhoneContext): NativeService {
  const readPicture = async (path: string) => decodePng(await readFile(files.onDisk(path)));

  async function detectMark([path, width, height, left, right, top, bottom]: MarkSearch) {
    const mark = findMark(await readPicture(path), { left, top, right, bottom }, Math.max(width, height));
    // A mark that isn't found is no error: the code stays 0 and both coordinates are -1, which the
    // page has to check.
    const { x, y } = mark ?? { x: -1, y: -1 };
    return { ...SUCCESS, data: { detectResultJson: JSON.stringify({ x, y }) } };
  }

  return {
    LR340DetectMarkSync: detectMark,
    LR390DetectMarkSync: detectMark,
    smartCardRecognitionCorrectImageSync: async ([photo, , corrected]: string[]) => {
      await copyFile(files.onDisk(photo!), await files.target(corrected!));
      return SUCCESS;
    },
    /** Finds out how far the camera has moved since it was built in. */
    SmartCardConsistencyGenerateConsistencyJsonSync: async ([photo, model, result, preview]: string[]) => {
      // The model just has to have content, which is not used further. An empty one gives code 1,
      // while a missing one makes the call fail.
      if (!(await readFile(files.onDisk(model!))).length) return { code: 1, message: 'no model' };
      const picture = await readPicture(photo!);
      const { found, shift } = findHoles(picture);
      if (found.length < FEWEST_HOLES) return { code: 1, message: 'too few holes' };
      // The spots are painted into the same pixels that were searched, so this must come after the
      // search. They show up in the preview alone.
      paintSpots(picture, found, 6);
      await files.write(result!, JSON.stringify({ shift }));
      await files.write(preview!, await encodePng(picture));
      return { ...SUCCESS, message: 'success' };
    },
    SmartCardConsistencyGenerateCorrectConsistentImageSync: async ([
      photo,
      ,
      corrected,
      consistency,
    ]: string[]) => {
      const { shift } = JSON.parse(await readFile(files.onDisk(consistency!), 'utf8'));
      await files.write(corrected!, await encodePng(moveBack(await readPicture(photo!), shift)));
      return SUCCESS;
    },
  };
}
