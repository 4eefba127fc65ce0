import type { SabloMaxDevice } from '../device/sablo-max-device';

/** The machine has stopped by itself. What the app still sends or leads step by step ends, too, or would begin behind that. */
export function endWithMachine({ orders, runs }: Pick<SabloMaxDevice, 'orders' | 'runs'>): void {
  orders.withdraw('job', 'frame');
  runs.cancel(new Error('the machine has stopped by itself'));
}
