/*
 * Checks that path text keeps enough digits for one operation's result to be used in the next, and
 * that its format is as expected. The kit is loaded first, because the tests use it synchronously.
 */
import { beforeAll, expect, test } from 'vitest';
import { loadPathGeometryKit, pathKit, withKitPaths } from '../kit/path-kit';
import { BoolOp, boolOp } from './bool-op';
import { kitPathText } from './kit-path-text';
import { pathArea } from './path-area';

beforeAll(loadPathGeometryKit);

const box = (x: number, y: number, width: number, height: number) =>
  `M${x},${y}L${x + width},${y}L${x + width},${y + height}L${x},${y + height}Z`;

test('a notch that was cut is filled again by what has cut it', () => {
  const wrong: number[] = [];
  for (let at = 0; at < 200; at++) {
    // No round numbers.
    const part = (factor: number) => 90 * (((at + 1) * factor) % 1);
    // The fractions of multiples spread the boxes without randomness, so a failing index can be
    // repeated. Sides lie between 10 and 100.
    const [x, y, width, height] = [part(0.618034), part(0.414214), 10 + part(0.732051), 10 + part(0.236068)];
    const whole = box(x, y, width, height);
    const tool = box(x + width / 4, y, width / 2, height / 2);
    const notched = boolOp({ op: BoolOp.DIFFERENCE, pathInfos: [[whole], [tool]] });
    const { dPath, fillRule } = boolOp({ op: BoolOp.UNION, pathInfos: [[notched.dPath], [tool]] });
    // Indexes are collected instead of failing at once, so the message shows every box that went
    // wrong.
    if (Math.abs(pathArea(dPath, fillRule) - width * height) > 0.01) wrong.push(at);
  }
  expect(wrong).toEqual([]);
});

test('the text has all digits of the path, and curves in place of its conics', () => {
  const text = withKitPaths((keep, kit) => {
    const path = keep(kit.FromSVGString('M148.92757,91.07474L184.8719657,91.07474M5,5'))!;
    return kitPathText(path);
  });
  // The last move to 5,5 draws nothing and is dropped. Eight digits are enough here to give the
  // same 32-bit number as 184.8719657.
  expect(text).toBe('M148.92757 91.07474L184.87196 91.07474');
  // A line without length and with round caps becomes a disc of radius 10, whose outline the kit
  // makes of conics.
  const disc = withKitPaths((keep) => {
    const path = keep(pathKit().FromSVGString('M0,0L0,0'))!;
    path.stroke({ width: 20, cap: pathKit().StrokeCap.ROUND });
    return kitPathText(path);
  });
  expect(disc).toMatch(/^[MQLZ\d. e-]+$/);
  expect(pathArea(disc)).toBeCloseTo(100 * Math.PI, 0);
});
