/*
 * Holds the one maintenance task that a simulated printer can be busy with. begin refuses a second
 * task, otherwise it records the task, tells the owner through onChange, sends the start notice
 * and sets a timer. The timer calls end, which clears the task and sends its end notice.
 */
import type { Machine } from '../machine';
import { MachineRefusal } from '../request';

interface Care {
  busy: string;
  mode?: string;
  module: string;
  begin?: string;
  end?: string;
}

/** The printer's maintenance tasks, with the names that it reports for them. */
const cares = {
  clean: {
    busy: 'BUSY_CLEAN',
    mode: 'P_CLEAN',
    module: 'WORK_HEAD',
    begin: 'CLEAN_START',
    end: 'CLEAN_END',
  },
  home: { busy: 'BUSY_HEAD_GO_HOME', module: 'WORK_HEAD' },
  ink: { busy: 'BUSY_INK_EXTRACTION', module: 'WORK_HEAD', begin: 'START_PRESSURE_ON', end: 'PUMP_INK_END' },
  knife: {
    busy: 'BUSY_KNIFE_RESET',
    module: 'FILM_KNIFE',
    begin: 'KNIFE_RESET_START',
    end: 'KNIFE_RESET_DONE',
  },
  film: {
    busy: 'BUSY_SELF_TEST',
    module: 'FIME_MOVE_SELFTEST',
    begin: 'TRIGGERED',
    end: 'OPERATION_SUCCESS',
  },
} satisfies Record<string, Care>;

/** Runs the maintenance tasks, one at a time. */
export function createUpkeep(machine: Machine, onChange: () => void) {
  let current: Care | undefined;
  let timer: NodeJS.Timeout | undefined;

  function end(): void {
    // end can also be called from outside before the time is up; a timer left running would end
    // the next task early.
    clearTimeout(timer);
    const care = current;
    // Cleared before onChange, so that the owner already sees a free printer.
    current = undefined;
    onChange();
    if (care?.end) machine.notice(care.module, care.end);
  }

  return {
    // Without power there is no notice and no onChange.
    losePower(): void {
      clearTimeout(timer);
      current = undefined;
    },
    get current() {
      return current;
    },
    end,
    // With a job time of 8000 ms a task takes 800 ms, which the notice rounds up to 1 second.
    begin(name: keyof typeof cares, ms = machine.times.job / 10): object {
      if (current) throw new MachineRefusal(503, 'the printer is busy');
      const care: Care = cares[name];
      current = care;
      onChange();
      if (care.begin) machine.notice(care.module, care.begin, Math.ceil(ms / 1000));
      timer = setTimeout(end, ms);
      return {};
    },
  };
}
