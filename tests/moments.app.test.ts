import { beforeAll, describe, expect, test } from 'vitest';
import { startBench } from './moments/bench';
import { type MachineUnderTest, machinesUnderTest } from './moments/machines';
import { allRows, nameOf, type Row } from './moments/rows';

type TryRow = Awaited<ReturnType<typeof startBench>>;

/** `npm run moments` names the machines that get the whole table, which rows of it, and on how many pages at a time. */
const { MOMENTS, ROWS = '', BENCHES = '1' } = process.env;
const tried = Object.entries(machinesUnderTest).filter(([name, { onceFailed }]) =>
  MOMENTS ? MOMENTS.split(' ').includes(name) : onceFailed.length > 0,
);
/** Rows are chosen by parts of their names, with "|" between them. */
const isChosen = (name: string) => ROWS.split('|').some((part) => name.includes(part));

const isLacking = ({ lacks = [] }: MachineUnderTest, { moment, origin }: Row) =>
  lacks.some((lacking) => lacking === moment || lacking === origin);

describe.each(tried)('%s', (_, machine) => {
  test.runIf(MOMENTS)('holds in the whole table', { timeout: 3 * 3_600_000, retry: 0 }, async () => {
    const rows = allRows.filter((row) => !isLacking(machine, row) && isChosen(nameOf(row)));
    const failures: string[] = [];
    const work = async (tryRow: TryRow) => {
      for (let row = rows.shift(); row; row = rows.shift()) {
        const name = nameOf(row);
        const failure = await tryRow(row).catch((error) => `${name}: ${error.message}`);
        if (failure) failures.push(failure);
        process.stderr.write(`${rows.length} left, ${failure ? `FAILED ${failure}` : `good ${name}`}\n`);
      }
    };
    const benches: Promise<void>[] = [];
    // One page after the other: the first has to wait until all of its modules are compiled.
    while (benches.length < Number(BENCHES)) benches.push(work(await startBench(machine)));
    await Promise.all(benches);
    expect(failures).toEqual([]);
  });

  describe.skipIf(MOMENTS)('once failed', () => {
    let tryRow: TryRow;
    beforeAll(async () => {
      tryRow = await startBench(machine);
    });
    test.each(machine.onceFailed.map((row) => [nameOf(row), row] as const))('%s', (_, row) => tryRow(row));
  });
});
