/*
 * Cuts the power of a simulated machine during a firmware update, at one firmware request after
 * another, and logs how the update's status moves on. The sweep is done twice, first with the
 * power staying off until the update call has returned, then with it coming back in between. The
 * log goes to stderr for reading; the outcome of an update is not asserted.
 */
import { expect, onTestFinished, test, vi, beforeEach } from 'vitest';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { startFastClock } from './fast-clock';
import { joinExtension } from './join-extension';
import { offerUpdate } from './offer-update';
import { startTestMachines } from './test-machines';

const machines = await startTestMachines();
useFakePage({ isNative: true });
beforeEach(() => startFastClock(50));

const pause = (ms: number) => new Promise((r) => setTimeout(r, ms));

test.each(['LR320SIM0001'])('%s', { timeout: 600_000 }, async (sn) => {
  const machine = machines.machineOf(sn);
  const log: string[] = [];
  for (const back of [false, true]) {
    for (let step = 1; step < 8; step++) {
      const ext = createFakeLaser(SabloMaxExt as never, {
        deviceContext: { fileHelper: { exists: async () => false, writeData: async () => undefined } },
        appContext: {
          getDeviceInfo: async () => {
            // A machine without power answers with a failure after 5000 ms, not at once.
            if (!machine.switches.power) { await pause(5000); throw new Error('no answer'); }
            return { version: machine.firmware.version };
          },
        },
      }) as SabloMaxDevice;
      const part = await joinExtension(ext as never, machine);
      await pause(500);
      const version = machine.firmware.version;
      // Offers a version whose middle number is one higher, padded to three digits: in a.1.009.5.b
      // the 009 becomes 010.
      offerUpdate(ext, version.replace(/\.(\d+)\.(\d+)\.(\d+)\./, (_, a, b, c) => `.${a}.${String(Number(b) + 1).padStart(3, '0')}.${c}.`));
      let left = step;
      let at = '';
      let cut = 0;
      for (const [name, run] of Object.entries(ext.apis!)) {
        if (typeof run !== 'function') continue;
        Object.assign(ext.apis!, { [name]: (...args: never[]) => {
          // Counts just the requests whose name speaks of firmware or version; the missing first
          // letter lets both spellings of firmware match.
          if (/irmware|version/.test(name) && --left === 0) {
            at = name; cut = Date.now();
            // The request still reaches the machine. The power fails 200 ms later, the link is
            // reported lost after 3000 ms, and with back set the power returns after 20,000 ms.
            const answer = (run as any)(...args);
            void pause(200).then(() => machine.setSwitches({ power: false }));
            void pause(3000).then(() => { part(); ext.emit('disconnect'); ext.onDisconnect(); });
            if (back) void pause(20_000).then(() => machine.setSwitches({ power: true }));
            return answer;
          }
          return (run as any)(...args);
        } });
      }
      const steps: string[] = []; machine.setSwitches({ transferDelay: 300 });
      const t0 = Date.now();
      let last = '';
      ext.on('UPDATE_DEVICE_INFO', () => {
        const { step: s } = ext.firmware.run.status;
        // Seconds run from the start of the update until the cut, and from the cut afterwards,
        // marked with c: a change 12,400 ms after the cut is logged as 12c.
        if (s !== last) steps.push(`${s}@${Math.round((Date.now() - (cut || t0)) / 1000)}${cut ? 'c' : ''}`);
        last = s;
      });
      await ext.firmware.run.start();
      log.push(`${sn} back=${back} ${step} ${at}: ${steps.join(' ')} ${version} -> ${machine.firmware.version}`);
      // After a cut the timer above has the task of disconnecting, so this is for updates that ran
      // through.
      if (!cut) { part(); ext.emit('disconnect'); ext.onDisconnect(); }
      machine.setSwitches({ power: true, usb: false });
      await machine.ready;
      await vi.waitFor(() => expect(machine.connections).toBe(0));
      // No cut means that the update made fewer such requests than step.
      if (!cut) break;
    }
  }
  process.stderr.write(`\nLOG ${log.join('\nLOG ')}\n`);
});
