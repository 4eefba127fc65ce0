/*
 * Drives a homing that the app didn't order through its two stages on fake time, and checks the
 * state and height told after a stop.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import type { Lr310Ext } from '../device/lr310-ext';
import { Lr310Origin } from './origin';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([0, 60])(
  'a head that is stopped on its way up is not at the plane, also after a sleep of %i s',
  (seconds) => {
    const emitExtMsg = vi.fn();
    const origin = new Lr310Origin({ emit() {}, emitExtMsg, logInfo() {} } as unknown as Lr310Ext);
    origin.followHoming('AXIS_HOME_STARTED');
    origin.followHoming('AXIS_HOME_FINISHED');
    sleepPhone(seconds);
    origin.followStart();
    origin.followEnd('stopped');
    // Lasts as long as the follower's longer limit, so a timer that outlived the stop would fire
    // here and report the plane's height.
    vi.advanceTimersByTime(60_000);
    expect(origin.state).toBe('homed');
    expect(emitExtMsg).not.toHaveBeenCalledWith('ext:laserHead:z', expect.anything());
  },
);
