import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { openUvDesign } from '@/sim/machines/uv/test-design';
import { startNativeScreens } from './native-screens';

export const SN = 'PV220SIM0022';
/** The second head of this printer prints on film and garments. */
export const FILM_SN = 'PV220SIM0023';

/** The states of the running print and of those that wait. */
export function queueOf(printer: SimulatedMachine): string[] {
  const list = printer.ways.calls!.new!['GET /project/task/list']!;
  const { print_tasks } = list(printer, {} as never) as { print_tasks: { status: string }[] };
  return print_tasks.map(({ status }) => status);
}

/** The native screens, and their steps to a UV print. */
export async function startUvPrints() {
  const screens = await startNativeScreens({ speed: 10 });
  const { phone, call, machineOf } = screens;

  /** Prepares the phone's test design for a print. */
  async function prepare(mode: string): Promise<void> {
    const settings = { frameWidth: 330, frameHeight: 420, whiteInkLayer: 'fill' };
    const { path, id } = await openUvDesign(phone, mode, settings);
    await call('pm/generateGcodeFromVyx', { vyxPath: path, canvasId: id });
  }
  const start = (params = {}) =>
    call<{ code: number; msg: string; taskId: string }>('pm/startTask', { params });
  const state = () => call<{ stage: string }>('pm/getProcessingState');
  return { ...screens, printer: machineOf(SN), filmPrinter: machineOf(FILM_SN), prepare, start, state };
}
