import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';

const { phone, page, machineOf, ask, call, connect } = await startNativeScreens({ speed: 5 });
const log = (...line: unknown[]) => console.log('##', ...line.map((x) => (typeof x === 'string' ? x : JSON.stringify(x))));

test.each((['LR320SIM0001', 'LR320SIM0002'] as const).flatMap((n) => (['clearDevice', 'closeConnect', 'signOut'] as const).map((how) => [n, how] as const)))('%s marks, %s', { timeout: 120_000 }, async (sn, how) => {
  const machine = machineOf(sn);
  await connect(sn);
  log('ready', await ask('lr/calibResetToReady', {}));
  log('engrave', await ask('lr/calibStartEngraving', {}));
  await sleep(800);
  if (machine.job.phase === 'ready') machine.pressButton();
  await sleep(300);
  log(sn, how, 'before', machine.job.phase, machine.job.current?.kind, { flameAlarm: machine.configs.flameAlarm });
  const { token } = phone.login;
  if (how === 'clearDevice') await call('clearDevice');
  else if (how === 'closeConnect') await call('closeConnect', { instanceId: (await call<any>('currentInstanceId').catch(() => '')) || `SabloMax:${sn}` });
  else {
    phone.login.token = '';
    await page.evaluate(() => (globalThis as any)._userManager.logout());
  }
  await sleep(3000);
  log(sn, how, 'after', machine.job.phase, { flameAlarm: machine.configs.flameAlarm }, machine.connections);
  machine.job.stop();
  machine.configs.flameAlarm = true;
  if (how === 'signOut') {
    phone.login.token = token;
    await page.evaluate((t) => (globalThis as any)._userManager.updateUToken(t), token);
    await sleep(500);
  }
});
