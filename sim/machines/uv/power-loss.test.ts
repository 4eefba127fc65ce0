import { expect, test, vi } from 'vitest';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 600_000 });
const { machine, turn } = printer;
const { connectPrepared, states } = preparePrints(printer);

test.each(['createTask', 'processingUpload', 'notifyTaskInfo'] as const)(
  'a printer that loses its power at %s is idle afterwards, and so is the app, which tells of the failure',
  async (name) => {
    const { ext, pullCable, join, state } = await connectPrepared();
    const { apis } = ext;
    const { [name]: send } = apis!;
    const loseAnswer = async (request?: DeviceRequest) => {
      await send(request);
      turn({ power: false });
      pullCable();
      throw new Error('device disconnected');
    };
    vi.spyOn(apis!, name).mockImplementationOnce(loseAnswer as never);
    const { code } = await ext.processManager.startTask();
    await after(5000);
    turn({ power: true });
    await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
    await join();
    await after(10_000);
    expect([await states(), state().stage]).toEqual([[], 'IDLE']);
    expect(code === -1 || state().lastError).toBeTruthy();
  },
);
