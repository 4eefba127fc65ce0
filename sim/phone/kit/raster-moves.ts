/*
 * Turns an image into the moves that burn it line by line. For each angle, ScanLines lays evenly
 * spaced lines over the element's box and cuts each into runs of equal power, looked up by grey
 * level. The runs are then written through the caller's MoveWriter, usually with alternating
 * direction. Positions on a line are counted in samples and become millimetres only in
 * ScanLines.point.
 */
import type { Box, ProcessElement } from '@/gcode/job/types';
import type { MoveWriter } from './axes';
import { type GreyImage, WHITE } from './grey-image';
import type { Point } from './polylines';

const MM_PER_INCH = 25.4;

/** A stretch of a scan line that is burnt evenly, by its distances along the line. */
interface Run {
  start: number;
  end: number;
  power: number;
}

/** The commands that scan an element's image once; `pass` counts from 0. */
export function* rasterMoves(
  element: ProcessElement,
  image: GreyImage,
  { moves, pass }: { moves: MoveWriter; pass: number },
): Generator<string> {
  const { direct, angle = 0 } = element.processDirection ?? {};
  // Every pass turns further: an angle of 0 with an increaseAngle of 45 gives 0, 45 and 90 degrees
  // for three passes.
  const turned = angle + pass * Number(element.increaseAngle ?? 0) + (direct === 'topToBottom' ? 90 : 0);
  const angles = element.crossAngle ? [turned, turned + 90] : [turned];
  for (const degrees of angles) {
    const lines = new ScanLines(imageBox(element, image), image, {
      degrees,
      gap: MM_PER_INCH / element.dpi![1],
    });
    const powers = powersOf(element);
    for (let step = 0; step < lines.count; step++) {
      const line = direct === 'bottomToTop' ? lines.count - 1 - step : step;
      const runs = lines.runs(line, powers);
      // Steps are counted, not burnt lines, so an empty line still changes the direction of the
      // next one.
      const isBackward = step % 2 === 1 && element.bitmapScanMode !== 'oneWay';
      if (runs.length) yield scan(runs, isBackward, (at) => lines.point(line, at), moves);
    }
  }
}

/**
 * Runs 1 to 3 at power 5 and 4 to 5 at power 7 give a jump to 1, a burn to 3, a move at power 0 to
 * 4 and a burn to 5. Backwards, the same line starts at 5 and ends at 1.
 */
function scan(runs: Run[], isBackward: boolean, point: (at: number) => Point, moves: MoveWriter): string {
  const ordered = isBackward
    ? runs.reverse().map(({ start, end, power }) => ({ start: end, end: start, power }))
    : runs;
  let text = '';
  let last: number | undefined;
  for (const { start, end, power } of ordered) {
    // Within a line the head keeps its speed.
    if (last === undefined) text += moves.jump(point(start));
    else if (last !== start) text += moves.burn(point(start), 0);
    text += moves.burn(point(end), power);
    last = end;
  }
  return text;
}

function imageBox({ x, y, cWidth, cHeight, dpi }: ProcessElement, image: GreyImage): Box {
  return {
    x,
    y,
    width: cWidth ?? (image.width / dpi![0]) * MM_PER_INCH,
    height: cHeight ?? (image.height / dpi![1]) * MM_PER_INCH,
  };
}

/** The power for every grey level: between the ends of the range, or full for dark and none for light. */
function powersOf({ bitmapMode, power = 0, powerMinMaxRange }: ProcessElement): number[] {
  const [low, high] = powerMinMaxRange ?? [0, power];
  return Array.from({ length: WHITE + 1 }, (_, level) => {
    // White stays unburnt even if the range starts above 0.
    if (level === WHITE) return 0;
    // With a range of 100 to 500, black gets 500 and a level halfway to white gets 300.
    if (bitmapMode === 'grayscale') return Math.round(low + (high - low) * (1 - level / WHITE));
    return level <= WHITE / 2 ? power : 0;
  });
}

/** Evenly spaced lines over an image at any angle, the first one at its top or left. */
class ScanLines {
  readonly count: number;
  private readonly samples: number;
  private readonly along: Point;
  private readonly across: Point;
  private readonly length: number;
  private readonly depth: number;

  constructor(
    private readonly box: Box,
    private readonly image: GreyImage,
    { degrees, gap }: { degrees: number; gap: number },
  ) {
    const radians = (degrees * Math.PI) / 180;
    const cos = Math.cos(radians);
    const sin = Math.sin(radians);
    this.along = [cos, sin];
    // Flips the direction across the lines where needed, so that the first line is at the top for
    // 0 and 180 degrees and at the left for 90.
    const down = cos < sin ? -1 : 1;
    this.across = [-sin * down, cos * down];
    this.length = Math.abs(box.width * cos) + Math.abs(box.height * sin);
    this.depth = Math.abs(box.width * sin) + Math.abs(box.height * cos);
    this.count = Math.max(1, Math.round(this.depth / gap));
    // The size of an image pixel as measured along the line, so that a sample covers about one
    // pixel.
    const pixel = Math.abs((box.width / image.width) * cos) + Math.abs((box.height / image.height) * sin);
    this.samples = Math.max(1, Math.round(this.length / pixel));
  }

  point(line: number, at: number): Point {
    // Measured from the centre of the box, with each line in the middle of its strip: 4 lines over
    // 8 mm lie at -3, -1, 1 and 3.
    const aside = ((line + 0.5) / this.count - 0.5) * this.depth;
    const ahead = (at / this.samples - 0.5) * this.length;
    const { box, along, across } = this;
    return [
      box.x + box.width / 2 + ahead * along[0] + aside * across[0],
      box.y + box.height / 2 + ahead * along[1] + aside * across[1],
    ];
  }

  runs(line: number, powers: readonly number[]): Run[] {
    const { box, image } = this;
    const runs: Run[] = [];
    // Half a sample in, so that pixels are read at the middle of each sample and not on the border
    // between two.
    const [x, y] = this.point(line, 0.5);
    const [endX, endY] = this.point(line, this.samples + 0.5);
    const scaleX = image.width / box.width;
    const scaleY = image.height / box.height;
    const stepX = ((endX - x) * scaleX) / this.samples;
    const stepY = ((endY - y) * scaleY) / this.samples;
    let run: Run | undefined;
    for (let at = 0; at < this.samples; at++) {
      const column = Math.floor((x - box.x) * scaleX + at * stepX);
      const row = Math.floor((y - box.y) * scaleY + at * stepY);
      // At a slant, lines reach beyond the corners of the image; samples out there have no pixel
      // and get no power.
      const isInside = column >= 0 && row >= 0 && column < image.width && row < image.height;
      const power = isInside ? powers[image.data[row * image.width + column]!]! : 0;
      // Equal neighbours extend the run, and power 0 ends it without starting another: powers 0,
      // 5, 5, 0, 7 give the runs 1 to 3 and 4 to 5.
      if (run && run.power === power) run.end = at + 1;
      else if (power) {
        run = { start: at, end: at + 1, power };
        runs.push(run);
      } else run = undefined;
    }
    return runs;
  }
}
