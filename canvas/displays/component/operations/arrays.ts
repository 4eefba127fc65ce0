/*
 * Repeats displays in a grid or around a point. The displays become records, BatchCreator copies
 * the records, and context.build turns the flattened copies into new displays with new ids. The
 * input displays themselves aren't in the result.
 */
import { BatchCreateType, BatchCreator } from '../../../components/batch-creator';
import { assertHoldable } from '../../../geometry/part-limit';
import { displaysToRecords, rectOfDisplays } from '../frame';
import { operation } from '../operation';

export const linearArray = operation(
  { colNum: 3, colSpace: 5, rowNum: 3, rowSpace: 5 },
  (input, { colNum, colSpace, rowNum, rowSpace }, context) => {
    if (input.length === 0) return [];
    // The total is checked before any copy exists: 2 displays in the default grid of 3 by 3 come
    // to 18.
    assertHoldable(input.length * colNum * rowNum);
    const grid = { colNum, colSpace, rowNum, rowSpace };
    const copies = new BatchCreator().create(
      BatchCreateType.LINER,
      displaysToRecords(input),
      rectOfDisplays(input),
      grid,
    );
    return context.build(copies.flat());
  },
);

export const radialArray = operation(
  { copies: 3, x: 0, y: 0, start: 0, step: 10, rotateSelf: false },
  (input, params, context) => {
    if (input.length === 0) return [];
    assertHoldable(input.length * params.copies);
    const copies = new BatchCreator().create(
      BatchCreateType.RADIAL,
      displaysToRecords(input),
      rectOfDisplays(input),
      params,
    );
    return context.build(copies.flat());
  },
);
