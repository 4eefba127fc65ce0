/*
 * Tries the stops of a press's vacuum calibration, with a machine that is reached through a
 * simulated cloud. The three works share both stops, and activityOf accepts just the status
 * 'P_IDLE'.
 */
import { beforeEach } from 'vitest';
import type { Ew550Ext } from '@/exts/EW550/ew550-ext';
import { startFastClock } from '@/sim/machines/fast-clock';
import { startPresses } from '@/sim/machines/press/test-press';
import type { Work } from './line';
import { testStops } from './test-stops';

const { cloud, connect } = await startPresses();
beforeEach(() => startFastClock());

const stops: Work<Ew550Ext>['stops'] = {
  cancel: (ext) => ext.cancelVacuumCalibration(),
  leave: (ext) => ext.endFrameAndRuns(),
};
/**
 * Measuring and setting a distance are steps within a calibration, so one is started beforehand.
 */
const prepare = (ext: Ew550Ext) => ext.startVacuumCalibration('manual');

testStops<Ew550Ext>('press', {
  async connect(pass) {
    const { ext, machine } = await connect(pass);
    return {
      ext,
      machine,
      async close() {
        ext.connected = false;
        ext.onDisconnect();
        // The cloud outlives a connection, so the machine is unbound from it before the next phone
        // connects.
        cloud.state.devices.unbind(machine.model.cloudId);
      },
    };
  },
  works: {
    'a calibration': { begin: (ext) => ext.startVacuumCalibration('auto+manual'), stops },
    'a measurement': { prepare, begin: (ext) => ext.autoSetVacuumCalibration(), stops },
    'a distance': { prepare, begin: (ext) => ext.setVacuumCalibrationDistance(3), stops },
  },
  activityOf({ ways }) {
    const { workStatus } = ways.status!() as { workStatus: string };
    return workStatus === 'P_IDLE' ? undefined : `it is at "${workStatus}"`;
  },
});
