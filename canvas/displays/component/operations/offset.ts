/*
 * Replaces the input displays by one PATH display that runs around them at the given offset. Their
 * path texts and fill rules are collected in FRAME and outlined in a single call, and the first
 * path text that comes back becomes the new display.
 */
import { getOutlinePathSync } from '../../../geometry/path-outline';
import { collectDisplayPathStrings } from '../../outline-texts';
import { FRAME, makeDisplay } from '../frame';
import { operation } from '../operation';

export const offset = operation(
  {
    offset: 2,
    join: 'round',
    cap: 'round',
    miter_limit: 4,
    keepInner: false,
    dir: 'external',
    reserveOneSelf: false,
    usePotrace: false,
  },
  (input, { offset, join, cap, miter_limit, keepInner, dir, reserveOneSelf, usePotrace }) => {
    const { pathStrings, fillRules } = collectDisplayPathStrings(input, FRAME);
    // With nothing to trace, the input is passed on as it is, even when reserveOneSelf is false.
    if (pathStrings.length === 0) return input;
    const { outlinePath } = getOutlinePathSync({
      dataSource: pathStrings,
      fillRules,
      offset,
      join: join as CanvasLineJoin,
      cap: cap as CanvasLineCap,
      miter_limit,
      keepInner,
      dir: [dir as 'external'],
      usePotrace,
    });
    const [dPath] = outlinePath;
    // Only a missing first entry throws; an empty path text would still be made into a display.
    if (dPath === undefined) throw new Error('No outline could be computed');
    const outline = makeDisplay('PATH', { dPath });
    return reserveOneSelf ? [...outline, ...input] : outline;
  },
);
