import { spawn } from 'node:child_process';
import { closingLine } from './closing-line.mjs';
import { installChromium, installPackages } from './install.mjs';
import { whenNpmEnds } from './when-npm-ends.mjs';

const CHECKS = {
  lint: ['biome', 'ci', '--colors=off'],
  types: ['vue-tsc', '--noEmit'],
};

installPackages();
installChromium();

/** Runs a tool of this package; its output comes in one piece, so that tools can run side by side. */
async function check([name, [tool, ...args]]) {
  const started = performance.now();
  const child = spawn(`node_modules/.bin/${tool}`, args, { stdio: ['ignore', 'pipe', 'pipe'] });
  const output = [];
  child.stdout.on('data', (chunk) => output.push(chunk));
  child.stderr.on('data', (chunk) => output.push(chunk));
  const status = await new Promise((resolve) => child.on('close', resolve));
  const seconds = ((performance.now() - started) / 1000).toFixed(1);
  if (status !== 0) console.error(Buffer.concat(output).toString());
  console.log(`${name}: ${status === 0 ? 'good' : 'FAILED'} (${seconds} s)`);
  return status === 0 ? [] : [name];
}

// They run beside the tests, which mostly wait.
const checking = Promise.all(Object.entries(CHECKS).map(check));

/** Answers the numbers of the run, which are missing if it broke down, and the failed files that have to run once more. */
async function runTests(args, env) {
  const vitest = spawn('node_modules/.bin/vitest', ['run', ...args], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: { ...process.env, ...env },
  });
  whenNpmEnds(() => vitest.kill());
  let counted = { again: [] };
  vitest.on('message', (message) => {
    counted = message;
  });
  const status = await new Promise((resolve) => vitest.on('close', resolve));
  return { status, ...counted };
}

let { status, total, again } = await runTests(process.argv.slice(2), { RUNS_AGAIN: '1' });
if (again.length) {
  // Other work on the computer can make a page or a machine late. The whole file runs again, as its tests share their
  // machines.
  const files = [...new Set(again.map(({ file }) => file))];
  console.log(`\nOnce more, from the start: ${files.join(', ')}`);
  const projects = [...new Set(again.map(({ project }) => `--project=${project}`))];
  const last = await runTests([...projects, ...files]);
  status = total.failed || last.status;
  total =
    last.total && Object.fromEntries(Object.entries(total).map(([key, n]) => [key, n + last.total[key]]));
}
// A failed check counts as one failure.
const failed = (await checking).flat();
if (failed.length) console.log(`\nFailed beside the tests: ${failed.join(', ')}`);
if (total) console.log(closingLine({ ...total, failed: total.failed + failed.length }));
process.exitCode = status || failed.length ? 1 : 0;
