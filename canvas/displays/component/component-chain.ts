import { isRecord } from '@/common/records';
import type { ComponentOperation } from '../../components/component-record';
import type { Display } from '../display';
import { componentLog, trace } from './component-log';
import { makeDisplay } from './frame';

/** Why a component doesn't look as it should. */
export interface ComponentProblem {
  /** The operation's place in the chain. Undefined for problems of the template. */
  step?: number;
  key?: string;
  reason: string;
}

export interface ChainResult {
  displays: Display[];
  /** The results of all steps, including those that a later step has replaced. */
  made: Display[];
  problems: ComponentProblem[];
}

/**
 * Runs the steps one after the other, each on the result of the one before. If a step fails, its input goes on to the next
 * one.
 */
export function runChain(
  operations: readonly ComponentOperation[],
  built: Display[],
  run: (operation: ComponentOperation, input: Display[]) => Display[],
): ChainResult {
  const result: ChainResult = { displays: [], made: [], problems: [] };
  let input: Display[] = [];
  operations.forEach((operation, step) => {
    const { key } = operation;
    const report = (reason: string) => result.problems.push({ step, key, reason });
    try {
      if (step === 0) input = firstInput(operation.params?.displays, built, report);
      input = [...new Set(run(operation, input))];
      result.displays = input;
      result.made.push(...input);
      trace(`Operation ${step} completed:`, input);
    } catch (error) {
      componentLog.error(`Operation ${step} failed:`, key, error);
      report(error instanceof Error ? error.message : String(error));
    }
  });
  return result;
}

/** The displays that the first step names, or all. Path texts and records of paths are turned into displays. */
function firstInput(named: unknown, built: Display[], report: (reason: string) => void): Display[] {
  if (named === undefined) return built;
  return [named].flat().flatMap((item) => {
    if (typeof item === 'string') return item ? makeDisplay('PATH', { dPath: item }) : [];
    if (isRecord(item)) return makeDisplay('PATH', { dPath: item.finalPath, fillRule: item.fillRule });
    if (item === null || item === undefined) {
      report('A display that the step names is not in the template');
      return [];
    }
    return [item as Display];
  });
}
