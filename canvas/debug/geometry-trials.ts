/*
 * Puts functions on the global object that make the path and angle calculations visible, to be
 * judged by eye, as nothing is checked. Two of them stroke the same bent line, one with our own
 * path data and one with the path kit, and hand each result to the preview. The other two convert
 * a row of angles there and back and log them.
 */
import { kitPathText } from '../geometry/kit-path-text';
import { toKitStrokeOptions } from '../geometry/kit-paths';
import { parsePathString } from '../geometry/path-data';
import { getGlobalAngleFromObjBoundAngle, getObjBoundAngleFromGlobalAngle } from '../geometry/points';
import { computed, withKitPaths } from '../kit/path-kit';
import { previewGraphics } from './preview-graphics';

// For developers, to be called from the console.

const LINE = 'M0,0L100,100L200,100';
const WIDTH = 10;
const JOINS = ['miter', 'round', 'bevel'];
const CAPS = ['butt', 'round', 'square'];

/**
 * Gives back the join and cap as the implementation under trial names them, for the title of the
 * preview.
 */
type StrokeTrial = (
  join: string,
  cap: string,
) => { join: string | number; cap: string | number; text: string };

/** Shows the line with its stroke for each type of join and cap. */
const strokeTest =
  (stroke: StrokeTrial) =>
  ({ autoOpen = true } = {}): void => {
    // Three joins with three caps make nine previews.
    for (const [join, cap] of JOINS.flatMap((join) => CAPS.map((cap) => [join, cap] as const))) {
      const result = stroke(join, cap);
      const title = `join:${result.join}, cap:${result.cap}`;
      // The line comes before its stroke in one path text, so both are seen together. The previews
      // aren't waited for.
      void previewGraphics(LINE + result.text, { title, autoOpen });
    }
  };

const testPathDataStroke = strokeTest((join, cap) => {
  const text = parsePathString(LINE).stroke({ width: WIDTH, join, cap }).toString();
  return { join, cap, text };
});

const testPathKitStroke = strokeTest((join, cap) => {
  const options = toKitStrokeOptions({ width: WIDTH, join, cap });
  // Only the text leaves the callback, not the kit's paths.
  const text = withKitPaths((keep, kit) => {
    const path = computed(keep(kit.FromSVGString(LINE)), 'path from text');
    return kitPathText(computed(path.stroke(options), 'stroke'));
  });
  return { join: options.join!.value, cap: options.cap!.value, text };
});

const ANGLES = [0, 30, 45, 60, 90, 120, 135, 150, 180, 210, 225, 240, 270, 300, 315, 330, 360];

type Conversion = (degrees: number, ratio: number) => number;

/** Logs the angles after a conversion with the ratio 0.5, and after converting them back. */
const angleTest = (convert: Conversion, convertBack: Conversion) => (): void => {
  // Logs the angle, the converted one and the one converted back. The first and the last should
  // describe the same direction.
  for (const angle of ANGLES) {
    const converted = convert(angle, 0.5);
    console.log(angle, converted, convertBack(converted, 0.5));
  }
};

Object.assign(globalThis, {
  testPathDataStroke,
  testPathKitStroke,
  test_getObjBoundAngleFromGlobalAngle: angleTest(
    getObjBoundAngleFromGlobalAngle,
    getGlobalAngleFromObjBoundAngle,
  ),
  test_getGlobalAngleFromObjBoundAngle: angleTest(
    getGlobalAngleFromObjBoundAngle,
    getObjBoundAngleFromGlobalAngle,
  ),
});
