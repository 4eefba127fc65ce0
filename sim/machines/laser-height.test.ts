import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { checkUpload } from '@/exts/laser/checks/upload-checks';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { useFakePage } from '@/exts/laser/fake-laser';
import { startFastClock } from './fast-clock';
import { createLaserOnPhone, joinLaser } from './laser-phone';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
useFakePage({ isNative: true });
beforeAll(() => startFastClock(10));

const down = 'G102\nG91\nG0Z-3F600\nG103\nG90\n';
const up = down.replace('-', '');

test.each(['LR320SIM0001', 'LR320SIM0002'])(
  'behind a job that was broken off, %s has to be focused anew: the next one would begin lower',
  async (sn) => {
    const machine = machines.machineOf(sn);
    machine.configs.zPositionSecondCompensate = -3;
    const { ext } = createLaserOnPhone(SabloMaxExt as never);
    const part = await joinLaser(ext, machine);
    onTestFinished(async () => {
      part();
      machine.job.stop();
      await vi.waitFor(() => expect(machine.connections).toBe(0));
    });
    ext.programs.sent = { folder: 'job/' };
    vi.spyOn(ext.processor, 'createTarFile').mockRejectedValue(new Error('far enough'));
    await ext.control.controlZ(5);

    const burn = async (end: 'finish' | 'stop', motion = `${down}${'G1X1Y1\n'.repeat(99)}${up}`) => {
      await expect(ext.processor.uploadGCodeCore()).rejects.toThrow('far enough');
      machine.program = { motion };
      machine.job.prepare({ kind: 'processing', taskId: 'T1' });
      machine.pressButton();
      await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
      await vi.waitFor(() => expect(machine.job.progress).toBeGreaterThan(0.1));
      machine.job[end]();
      await vi.waitFor(() => expect(ext.isInProcessing).toBe(false));
    };
    await burn('finish');
    expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
    // One with heights of its own ends at the last of them.
    await burn('finish', 'G0Z11F600\nG0Z12F600\n');
    expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
    await ext.control.controlZ(5);
    await burn('stop');
    expect(await ext.control.getZ()).toBe(10);
    machine.notice('LASER_HEAD', 'MODE_CHANGE', { z: 10 });
    await vi.waitFor(() => expect(ext.deviceInfo.thickness).toBe(2));
    expect(await checkUpload(ext)).toMatchObject({ canUpload: false, failedKey: 'headHeight' });
    await ext.control.resetZ(2);
    expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
  },
);
