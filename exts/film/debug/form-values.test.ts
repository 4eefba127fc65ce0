/*
 * Checks the helpers for trial prints: parameters turned back into settings, the resolution kept
 * for each model, and the wording of a print's state.
 */
import { expect, test } from 'vitest';
import type { FilmPrinter } from '../film-printer';
import { debugFormValues, printParamsFromPrnParam, setDebugDpi, stripPositionFromFlags } from './form-values';
import { describeChange, formatDuration, panelPageOf, toPageState } from './page-state';

test('the stored parameters of a print become its settings again', () => {
  // Deliberately incomplete: an `x` of 0 counts as missing and becomes 720, which with 600 and 4
  // passes gives '720_600_4'.
  const param = {
    printingPrecision: { x: 0, y: 600 },
    printDataPara: { printPassNum: 4, eclosion: 50 },
    stripPosition: [1, 0],
    imagePrinting: false,
  };
  expect(printParamsFromPrnParam(param)).toMatchObject({
    ...{ xPrecision: 720, yPrecision: 600, dpiAndPassNum: '720_600_4', feathering: 50, imagePrinting: false },
    ...{ colorOfInkVolume: 1, whilehithOfInkVolume: 0.75, stripPosition: 'left', material: 3666 },
  });
  // A list with one entry can't describe two sides, so [3] means no strips, just like undefined.
  expect([[0, 5], [3], [1, 1], undefined].map(stripPositionFromFlags)).toEqual([
    'right',
    'none',
    'left-right',
    'none',
  ]);
});

test('each model keeps its own resolution for trials', () => {
  // '1_2_3' isn't one of the offered resolutions, so PV230 must fall back to its default although
  // something is stored.
  const stored = new Map<string, unknown>([['pv230.processDebug.iccDpi', '1_2_3']]);
  // A bare `stored.set` would lose its map when called through `storage`, hence the `bind`.
  const storage = { get: (name: string) => stored.get(name), set: stored.set.bind(stored) };
  const printer = (id: string) => ({ id, storage }) as unknown as FilmPrinter;
  setDebugDpi(printer('PV210'), '720_600_4');
  expect(debugFormValues(printer('PV210'))).toMatchObject({ dpiAndPassNum: '720_600_4', material: 3666 });
  expect(debugFormValues(printer('PV230')).dpiAndPassNum).toBe('720_1200_8');
});

test('the page tells the state of a print in its own words', () => {
  const paused = toPageState({ stage: 'PAUSE_PROCESS', rawStatus: '', uploadProgress: 0 } as never);
  expect(paused).toMatchObject({ stage: 'paused', canStart: true, canPause: false, canCancel: true });
  expect(describeChange(paused)).toBe('paused [(初始)] n=PAUSE_PROCESS raw=—');
  // Only `updatedAt` differs, and that isn't a tracked field, so there is nothing to report.
  expect(describeChange({ ...paused, updatedAt: 5 }, paused)).toBeUndefined();
  expect([panelPageOf('paused', false), panelPageOf('paused', true), panelPageOf('canceled', false)]).toEqual(
    ['processing', 'prepare', 'terminal'],
  );
  // 309 seconds are 5 × 60 + 9, and 3661 are one hour, one minute and one second.
  expect([309, 3661, -1].map(formatDuration)).toEqual(['05:09', '01:01:01', '00:00']);
});
