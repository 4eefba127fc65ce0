/*
 * Checks the framing programs of crossBorder, first as bare corner points and then as complete
 * text. All cases share a bed of 220 by 220 mm.
 */
import { expect, test } from 'vitest';
import { crossBorder } from './cross-border';

const options = { area: { width: 220, height: 220 }, power: 40, head: '# HEAD\n', tail: '# TAIL\n' };

/**
 * Number drops the trailing zeros, so `X110.000Y120.000` reads as `110,120`.
 */
const pointsOf = (program: string) =>
  Array.from(program.matchAll(/^G[01]X(\S+?)Y([\d.]+)/gm), ([, x, y]) => `${Number(x)},${Number(y)}`);

// A width of 10 gives arms of (30 - 10) / 2 = 10 mm, at half the height. In the last case the
// upward arm would end at 2 - 10 = -8 and stops at 0.
test.each([
  ['no arms', [100, 100, 50, 50], '100,100 150,100 150,150 100,150 100,100'],
  [
    'arms across a narrow design',
    [100, 100, 10, 40],
    '100,100 110,100 110,120 120,120 110,120 110,140 100,140 100,120 90,120 100,120 100,100',
  ],
  [
    'arms that end at the edge of the bed',
    [2, 2, 10, 10],
    '2,2 7,2 7,0 7,2 12,2 12,7 22,7 12,7 12,12 7,12 7,22 7,12 2,12 2,7 0,7 2,7 2,2',
  ],
])('frames with %s', (_, [x, y, width, height], points) => {
  const program = crossBorder({ x: x!, y: y!, width: width!, height: height! }, options);
  expect(pointsOf(program).join(' ')).toBe(points);
});

test('is refused without numbers', () => {
  const box = { x: 100, y: 100, width: 50, height: 50 };
  expect(() => crossBorder({ ...box, width: Number.POSITIVE_INFINITY }, options)).toThrow();
  expect(() => crossBorder(box, { ...options, power: Number.NaN })).toThrow();
});

test('writes power and feed once, between the commands of the model', () => {
  // The factor is 40 / 1000 = 0.04. Without arms the feed is 24000 * 60 = 1440000.
  expect(crossBorder({ x: 100, y: 100, width: 50, height: 50 }, options)).toBe(
    [
      '# HEAD',
      '',
      'G21',
      'G90',
      '# blockConfig={"powerFactor": 0.04, "isVector": true}',
      '',
      'G0X100.000Y100.000',
      'G1X150.000Y100.000S40F1440000',
      'G1X150.000Y150.000',
      'G1X100.000Y150.000',
      'G1X100.000Y100.000',
      '# TAIL',
      '',
      '',
      '',
    ].join('\n'),
  );
});
