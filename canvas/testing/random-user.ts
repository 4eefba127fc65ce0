import { isSameData } from '@/common/plain-data';
import type { OperationRecord } from '../core/operation-record';
import { runLater, runNow, type Steps } from '../geometry/steps';
import type { DisplayPatch } from '../vocab/display-json';
import { createDice } from './dice';
import { CanvasDriver } from './driver';
import { createPageSteps } from './random-page-steps';
import { createSteps, LAYERS, layered, START } from './random-steps';

/** All that undo has to bring back. */
function stateOf({ canvas }: CanvasDriver) {
  // The parts of a component are included in its record.
  const records = canvas.getMultiDisplayJSON('all', undefined, { scope: 'all', includeChildren: false });
  const byId = Object.fromEntries(records.map((record) => [record.id, record]));
  const nodes = canvas.getCurEditorPathInfo()?.points;
  return structuredClone({
    records: byId,
    groups: canvas.getGroupMap(),
    layers: canvas.getLayerMapData(),
    nodes,
  });
}
type State = ReturnType<typeof stateOf>;

/**
 * In millimetres. Smaller differences are rounding errors, which no machine could notice. Records have ten decimals, so a
 * value may be rounded either way, and a small scale enlarges the difference.
 */
const LAST_DIGITS = 1e-8;

const NUMBERS = /-?\d+(\.\d+)?(e-?\d+)?/g;

/** Path texts are compared number by number. */
function isSamePath(one: unknown, other: unknown): boolean {
  if (typeof one !== 'string' || typeof other !== 'string') return false;
  const numbers = other.match(NUMBERS) ?? [];
  return (
    one.replace(NUMBERS, '') === other.replace(NUMBERS, '') &&
    (one.match(NUMBERS) ?? []).every(
      (number, at) => Math.abs(Number(number) - Number(numbers[at])) < 10 * LAST_DIGITS,
    )
  );
}

/** The first differences between two values, in readable form. */
function differences(one: unknown, other: unknown, path = '', tolerance = LAST_DIGITS): string[] {
  if (isSameData(one, other)) return [];
  if (typeof one === 'number' && typeof other === 'number') {
    // A skew is an angle: whole turns don't count.
    const difference = /skew/i.test(path) ? 2 * Math.sin((one - other) / 2) : one - other;
    if (Math.abs(difference) < tolerance) return [];
  }
  if (tolerance > 0 && path.endsWith('dPath') && isSamePath(one, other)) return [];
  if (!one || !other || typeof one !== 'object' || typeof other !== 'object') {
    return [`${path}: ${JSON.stringify(one)} became ${JSON.stringify(other)}`];
  }
  const keys = [...new Set([...Object.keys(one), ...Object.keys(other)])];
  return keys
    .flatMap((key) => differences(one[key as never], other[key as never], `${path}/${key}`, tolerance))
    .slice(0, 8);
}

/** Faults that a design must never have, whatever the user did. */
function findFaults(driver: CanvasDriver): string[] {
  const { canvas } = driver;
  const records = driver.records();
  const orders = records.map(({ zOrder }) => zOrder);
  const tags = new Set(records.map(({ groupTag }) => groupTag));
  const faults: string[] = [];
  if (new Set(orders).size < orders.length) faults.push(`the order is ${orders}`);
  if (new Set(records.map(({ id }) => id)).size < records.length) faults.push('an id is there twice');
  if (JSON.stringify(records).includes('null,"y"')) faults.push('a place is no number');
  for (const tag of Object.keys(canvas.getGroupMap()))
    if (!tags.has(tag)) faults.push(`${tag} has no members`);

  const copy = new CanvasDriver();
  const { groups: groupData, layers: originLayerData } = stateOf(driver);
  copy.canvas.updateDisplayConfig({ groupData, originLayerData });
  copy.load(canvas.getMultiDisplayJSON('all', { texture: true }));
  faults.push(...differences(asSaved(records), asSaved(copy.records()), 'loaded again', LOADED));
  copy.destroy();
  return faults;
}

/** Displays made from a record may be displaced by this much, as the record's numbers are rounded. */
const LOADED = 1e-3;

/** Without the order, as loading closes the gaps that removed displays have left. */
const asSaved = (records: DisplayPatch[]) =>
  JSON.parse(JSON.stringify(records), (key, value) => (key === 'zOrder' ? undefined : value));

/** Checks that a design saved during an edit is the same as after the end of that edit. */
function findSavingFaults({ canvas }: CanvasDriver): string[] {
  const ids = new Set(canvas.getMultiDisplayJSON('all', undefined, { scope: 'all' }).map(({ id }) => id));
  // A new drawing gets its id only at the end, so ids are left out.
  const save = () => {
    const { displays, groupData, layerData } = canvas.exportCanvasProjectJSON();
    const known = displays.map((record) =>
      ids.has(record.id) ? record : { ...record, id: undefined, groupTag: undefined },
    );
    return JSON.parse(JSON.stringify({ displays: known, groupData, layerData }));
  };
  const saved = save();
  canvas.finishCurMode();
  return differences(saved, save(), 'saved in the middle');
}

export interface RandomUserOptions {
  seed: number;
  steps: number;
  /** Saves and loads the design after this many steps. */
  checkEvery?: number;
}

/**
 * Simulates a user who does random things at any time. After every undo and redo, the design must be the same as when that
 * state was made, except for rounding errors. Throws with the steps that led to a difference.
 */
export function runRandomUser(options: RandomUserOptions): void {
  runNow(randomUser(options));
}

/** The same in a page, where pictures load. Each step waits for those of the step before. */
export function runRandomUserInPage(options: RandomUserOptions): Promise<void> {
  return runLater(
    randomUser(options, ({ canvas }) =>
      Promise.all(canvas.getViewportDisplayObjects().map((display) => display.asyncRenderComputeTask())),
    ),
  );
}

function* randomUser(
  { seed, steps, checkEvery = 100 }: RandomUserOptions,
  waitForPictures?: (driver: CanvasDriver) => Promise<unknown>,
): Steps<void> {
  const driver = new CanvasDriver();
  const { canvas } = driver;
  // Every host has a layer for new displays.
  canvas.updateDisplayConfig(layered(LAYERS[0]!));
  driver.load(START);
  const roll = createDice(seed);
  const possible = Object.entries({
    ...createSteps(driver, roll),
    ...(waitForPictures && createPageSteps(driver, roll)),
  });
  const done: string[] = [];
  const states = new WeakMap<OperationRecord, { state: State; step: number }>();
  const fail = (faults: string[]) => {
    const way = done.slice(-12).join(', ');
    throw new Error(`Seed ${seed}, step ${done.length} (… ${way}):\n${faults.join('\n')}`);
  };
  const attempt = (work: () => void) => {
    try {
      work();
    } catch (error) {
      fail([String((error as Error).stack)]);
    }
  };
  const check = () => {
    const { top } = canvas.operationStack;
    const state = stateOf(driver);
    const strays = Object.keys(state.records).filter((id) => !top!.allIDs.has(id));
    if (strays.length > 0) fail([`No record knows of ${strays}`]);
    const known = states.get(top!);
    if (!known) states.set(top!, { state, step: done.length });
    const faults = known ? differences(known.state, state) : [];
    if (known && faults.length > 0) {
      const [made = 'the start', next] = done.slice(Math.max(0, known.step - 1), known.step + 1);
      fail([...faults, `That state was made by step ${known.step}, ${made}; after it came: ${next}`]);
    }
  };
  check();
  const start = driver.records();

  for (let count = 1; count <= steps; count++) {
    const [name, run] = possible[roll(possible.length)]!;
    done.push(name);
    let result: unknown;
    attempt(() => {
      result = run();
      driver.frame();
    });
    if (result instanceof Promise) yield result.catch((error: Error) => fail([String(error.stack)]));
    check();
    if (canvas.modeManager.curSubEditMode && roll(3) === 0) {
      done.push('save');
      attempt(() => canvas.exportCanvasProjectJSON());
      check();
      const faults = roll(8) === 0 ? findSavingFaults(driver) : [];
      if (faults.length > 0) fail(faults);
      check();
    }
    if (waitForPictures) yield waitForPictures(driver);
    if (count % checkEvery === 0 && !canvas.modeManager.curSubEditModeName) {
      const faults = findFaults(driver);
      if (faults.length > 0) fail(faults);
    }
  }

  done.push('undo all');
  canvas.finishCurMode();
  while (canvas.canUndo) {
    canvas.undo();
    check();
  }
  // The initial state must be exactly the same.
  const faults = differences(start, driver.records(), 'the start', 0);
  if (faults.length > 0) fail(faults);
  done.push('redo all');
  while (canvas.canRedo) {
    canvas.redo();
    check();
  }
  driver.destroy();
}
