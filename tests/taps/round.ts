import type { Page } from 'playwright';
import { isSameData } from '@/common/plain-data';
import type { MachineRequest } from '@/sim/machines/request';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { passPageTime } from '../harness/page-clock';
import { type Target, tap, targetsOf } from './hands';

/** The pauses between taps, in ms of the page's clock. */
const PAUSES = [0, 50, 200, 1000];
/** How long the machine may still get what was sent when the user left, and what ends his work. */
const GRACE_MS = 4000;
/** After that, for so long, no new order may reach the machine. */
const WATCHED_MS = 16_000;

const EXIT = /cancel|close|back|stop|end|quit|exit|later|取消|停止|结束|返回|关闭|退出|overlay/i;
/** These buttons would remove what the next round needs. */
const BARRED = /remove device|delete|sign out|log out|解绑|移除|退出登录|断开|删除/i;

export interface Scene {
  page: Page;
  machine: SimulatedMachine;
  /** The address of the page, after "#". */
  path: string;
  roll(count: number): number;
  /** How often each target was tapped. */
  taps: Map<string, number>;
  /** The buttons that are tapped first in each round. */
  start: readonly string[];
  errors: string[];
}

const goHome = async (page: Page) => {
  const isHome = () =>
    page.evaluate(() => ['', '#/', '#/device/home'].includes(location.hash.replace(/\?.*/, '')));
  for (let tries = 0; tries < 12 && !(await isHome()); tries++) {
    await page.evaluate(() => history.back());
    await passPageTime(page, 300);
  }
  if (await isHome()) return;
  await page.evaluate(() => {
    location.hash = '#/device/home';
  });
};

const inWords = ({ method, path, params, data }: MachineRequest) =>
  `${method} ${path} ${JSON.stringify({ ...params, ...data })}`.slice(0, 200);

/** A text that the page must never show, such as "undefined". */
const oddTextOf = (page: Page) =>
  page.evaluate(() => {
    const [odd] =
      /\b(undefined|NaN|\[object \w+|null)\b|\b[a-z]+\d*(\.[a-z_][a-z_0-9]*){2,}\b/.exec(
        document.body.textContent,
      ) ?? [];
    return odd && !/\.(com|test|org|json|png|gcode)\b/.test(odd) ? odd : undefined;
  });

/** Sheets and dialogs that stand over the page. */
const sheetsOn = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.ovd-popup')]
      .filter((sheet) => getComputedStyle(sheet).display !== 'none' && sheet.textContent.trim())
      .map((sheet) => sheet.textContent.trim().replace(/\s+/g, ' ').slice(0, 80)),
  );

/** What the machine is still doing, and which of its settings have changed. */
function unrestOf(machine: SimulatedMachine, before: Readonly<Record<string, unknown>>): string[] {
  const { job, mode, isInMode, configs } = machine;
  const phase = machine.ways.phase?.();
  const shown = (value: unknown) => JSON.stringify(value)?.slice(0, 80);
  const changed = Object.keys(configs).filter(
    (name) => name !== 'taskId' && !isSameData(before[name], configs[name]),
  );
  return [
    job.phase !== 'idle' && `the machine is at a ${job.current?.kind}: ${job.phase}`,
    isInMode && `the machine is in ${mode}`,
    phase && !/idle/i.test(phase) && `the machine is at ${phase}`,
    ...changed.map((name) => `${name} is now ${shown(configs[name])}, was ${shown(before[name])}`),
  ].filter((line) => typeof line === 'string');
}

/**
 * Taps around on a page like a user, leaves it in the middle of something, and returns home. Answers the steps and what was
 * wrong.
 */
export async function tryRound(scene: Scene): Promise<{ steps: string[]; odd: string[] }> {
  const { page, machine, path, roll, taps, start, errors } = scene;
  const steps: string[] = [];
  const odd: string[] = [];
  const commands: string[] = [];
  const follow = (request: MachineRequest) => void commands.push(inWords(request));
  machine.on('command', follow);
  const before = structuredClone(machine.configs);
  const tapOne = async (targets: readonly Target[], all: readonly Target[]) => {
    if (targets.length === 0) return;
    // Prefers what was tapped least on this screen, so that everything is tried in the end.
    const place = all.map(({ name }) => name).join();
    const keyOf = ({ name, nth }: Target) => `${place}: ${name} ${nth}`;
    const countOf = (target: Target) => taps.get(keyOf(target)) ?? 0;
    const fewest = Math.min(...targets.map(countOf));
    const rare = targets.filter((target) => countOf(target) === fewest);
    const target = rare[roll(rare.length)]!;
    taps.set(keyOf(target), fewest + 1);
    if (await tap(page, target)) steps.push(`"${target.name}"${target.nth ? ` ${target.nth + 1}` : ''}`);
  };
  const openTargets = async () => (await targetsOf(page)).filter(({ name }) => !BARRED.test(name));
  const { job } = machine;
  const standBy = () => {
    if (job.phase === 'ready' && !machine.obstacle) {
      steps.push('(button)');
      machine.pressButton();
    } else if (job.phase === 'running' && job.current?.kind === 'processing') {
      steps.push('(finished)');
      job.finish();
    }
  };
  const wait = async (ms: number) => {
    steps.push(`+${ms}`);
    if (ms) await passPageTime(page, ms);
  };

  await page.evaluate((hash) => {
    location.hash = hash;
  }, path);
  await passPageTime(page, 2000);
  for (const name of start) {
    const isThere = await tap(page, { name, nth: 0 });
    steps.push(isThere ? `"${name}"` : `"${name}" is missing`);
    await passPageTime(page, 1500);
    standBy();
  }
  const length = 1 + roll(12);
  for (let count = 0; count < length; count++) {
    if (count > 0 && roll(2)) standBy();
    const targets = await openTargets();
    if (targets.length === 0) steps.push('(nothing to tap)');
    const onward = targets.filter(({ name }) => !EXIT.test(name));
    await tapOne(onward.length > 0 ? onward : targets, targets);
    await wait(PAUSES[roll(PAUSES.length)]! + (count < length - 1 ? roll(2) * 2000 : 0));
    // The debug pages show data as it is.
    const text = path.startsWith('/device-') ? undefined : await oddTextOf(page);
    if (text) odd.push(`the page shows "${text}"`);
  }
  const exits = (await openTargets()).filter(({ name }) => EXIT.test(name));
  if (exits.length > 0 && roll(3)) {
    await tapOne(exits, []);
    await wait(PAUSES[roll(PAUSES.length)]!);
  }
  await goHome(page);
  steps.push('home');

  await passPageTime(page, GRACE_MS);
  commands.length = 0;
  await passPageTime(page, WATCHED_MS);
  machine.off('command', follow);
  for (const command of commands) odd.push(`after leaving: ${command}`);
  for (const text of await sheetsOn(page)) odd.push(`over the next page stands "${text}"`);
  odd.push(...unrestOf(machine, before));
  odd.push(...errors.splice(0).map((error) => `error: ${error.slice(0, 300)}`));
  return { steps, odd };
}
