import { expect, test, vi } from 'vitest';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { Ext } from '@/exts/PV220';
import type { StartAck } from '@/exts/PV220/calibration/resumable-calibration';
import { startTestPrinter } from './test-printer';

const { machine, connect } = await startTestPrinter({ job: 1000 });

type Request = (request?: DeviceRequest) => Promise<unknown>;

const openDoors = { plate: 1, frontDoorOpen: true, rearDoorOpen: true };
const works: Record<
  string,
  { switches: object; result: string; start(ext: Ext): Promise<StartAck>; stop(ext: Ext): unknown }
> = {
  'the charts of two heads': {
    switches: openDoors,
    result: 'ext:printCali:result',
    start: ({ printCali }) => printCali.start(),
    stop: ({ printCali }) => printCali.cancel(),
  },
  'the first pattern': {
    switches: openDoors,
    result: 'ext:inkGuide:result',
    start: ({ inkGuide }) => inkGuide.startNeedleBreak(),
    stop: ({ inkGuide }) => inkGuide.invalidate(),
  },
};

test.each(Object.entries(works))(
  'behind its cancel nothing is ordered for %s, at whatever request that comes',
  async (_, { switches, result, start, stop }) => {
    const { ext, next } = await connect(switches);
    const acting = new Map(ext.networkProtocols!.map(({ name, does }) => [name, does]));
    const apis = ext.apis as unknown as Record<string, Request>;
    const sent = { ...apis };
    const late: string[] = [];
    let left = 0;
    for (const [name, send] of Object.entries(sent)) {
      apis[name] = (request = {}) => {
        const does = acting.get(name);
        if (left < 0 && (typeof does === 'function' ? does(request) : does)) late.push(name);
        if (--left === 0) queueMicrotask(() => void stop(ext));
        return send(request);
      };
    }
    for (let step = 1; left <= 0; step++) {
      left = step;
      const ended = next(result);
      const { accepted } = await start(ext);
      if (accepted) await ended;
      else ended.catch(() => undefined);
      await vi.waitFor(() =>
        expect([machine.ways.phase?.(), ext.runs.isUnderWay()]).toEqual(['idle', false]),
      );
      expect({ step, late }).toEqual({ step, late: [] });
    }
  },
);
