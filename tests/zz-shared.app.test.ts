import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';
const { phone, page, errors, machineOf, ask, call, pushes, connect } = await startNativeScreens();
const log = (...line: unknown[]) => console.log('##', ...line.map((x) => (typeof x === 'string' ? x : JSON.stringify(x))));
const signOut = async () => { phone.login.token = ''; await page.evaluate(() => (globalThis as any)._userManager.logout()); };
const token = phone.login.token;
const signIn = async () => { phone.login.token = token; await page.evaluate((t) => (globalThis as any)._userManager.updateUToken(t), token); await sleep(800); };
const burn = 'G1X20Y20S500F600\nG1X50Y20\n';
const write = (name: string, repeats = 1) => phone.files.write('task/gcode.txt', `# ${name}\nG90\nG0X10Y10S0\n${burn.repeat(repeats)}`);
const leaves = { signOut, clearDevice: () => call('clearDevice') };
test.each(['LR320SIM0001', 'LR320SIM0002', 'CM420SIM0042', 'LR310SIM0008', 'HN690SIM0020', 'HN690SIM0021'].flatMap((sn) => Object.entries(leaves).map(([n, l]) => [sn, n, l] as const)))('%s %s', { timeout: 120_000 }, async (sn, n, leave) => {
    const machine = machineOf(sn);
    await connect(sn);
    await write(sn + n, 200_000);
    machine.setSwitches({ transferDelay: 300 });
    let isOver = false;
    const up = (sn.startsWith('LR310') ? ask('lr310/uploadGcode', { gcodePath: 'task/gcode.txt', autoStart: true }) : ask('uploadGCodeWithCheck', { autoStart: 1 })).finally(() => { isOver = true; });
    await sleep(2500);
    log(sn, n, 'over before', isOver, machine.job.phase);
    await leave();
    const phases: string[] = [];
    for (let i = 0; i < 40; i++) { await sleep(250); if (phases.at(-1) !== machine.job.phase) phases.push(machine.job.phase); }
    log(sn, n, phases, 'upload', await Promise.race([up, sleep(3000).then(() => 'never')]));
    machine.setSwitches({ transferDelay: 0 });
    machine.job.stop();
    if (n === 'signOut') await signIn();
});
