import { StoppedByItself } from '@/ext-framework/core/runs/machine-run';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** The machine has stopped by itself. What the app still sends or leads step by step ends, too, or would begin behind that. */
export function endWithMachine({ delivery, runs }: Pick<SabloMaxDevice, 'delivery' | 'runs'>): void {
  delivery.endWithMachine();
  runs.cancel(new StoppedByItself('the machine has stopped by itself'));
}
