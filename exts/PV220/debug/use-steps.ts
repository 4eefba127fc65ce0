import { computed, reactive, ref } from 'vue';
import { failureText } from '@/common/failure-text';

export interface StepOutcome {
  success: boolean;
  message: string;
}
export interface StepResult extends StepOutcome {
  /** Absent for what was not timed. */
  elapsedMs?: number;
}

/** One operation of the printer that a developer can try by itself. */
export interface Step {
  id: string;
  index: string;
  title: string;
  note?: string;
  run(): Promise<StepOutcome>;
}

export const done = (message: string): StepOutcome => ({ success: true, message });
export const failed = (message: string): StepOutcome => ({ success: false, message });

export type Steps = ReturnType<typeof useSteps>;

/** The steps of a page: one runs at a time, and each keeps its last result. */
export function useSteps() {
  const running = ref('');
  const results = reactive<Record<string, StepResult>>({});

  return {
    /** The id of the step that runs. */
    running,
    isBusy: computed(() => running.value !== ''),
    results,
    /** Never fails: what went wrong is the result. */
    async run(id: string, operation: () => Promise<StepOutcome>): Promise<StepResult> {
      if (running.value) return failed('busy');
      running.value = id;
      const start = Date.now();
      let outcome: StepOutcome;
      try {
        outcome = await operation();
      } catch (error) {
        outcome = failed(failureText(error));
      }
      results[id] = { ...outcome, elapsedMs: Date.now() - start };
      running.value = '';
      return results[id];
    },
  };
}
