/*
 * Checks when the switch that stops work on an open lid is hidden, for two models with different
 * sub-types and answers of the host.
 */
import { expect, test } from 'vitest';
import { lr360Definition } from '@/exts/LR360/definition';
import { lr390Class4Definition } from '@/exts/LR390-CLASS-4/definition';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { stopRows } from './config-rows';

const lidStop = stopRows.find(({ testid }) => testid === 'setting-open-gap-stop-switch')!;

test.each([
  [lr390Class4Definition, '004', false, true],
  [lr390Class4Definition, '004', undefined, false],
  [lr360Definition, '004', false, false],
  [lr360Definition, '001', undefined, true],
])(
  '$id of class %s, whose host says %s, hides the switch of the lid: %s',
  (config, subType, allowed, isHidden) => {
    // isHidden reads just these three fields, so a partial object with a cast is enough.
    const appContext = { enableShowOpenCoverProcessing: allowed };
    expect(lidStop.isHidden!({ config, subType, appContext } as SabloMaxDevice)).toBe(isHidden);
  },
);
