import { readdirSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { measureInBrowser } from './in-browser';
import { type Bench, measure, type SizeBench } from './measure';

// npm run bench [name]: runs the cases beside this file, `*.browser.bench.ts` in headless Chromium. With `-- --twice` it
// does twice what is measured, and complains of each case that does not notice.
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { twice: { type: 'boolean' } },
});
const [wanted = ''] = positionals;
const times = values.twice ? 2 : 1;
const files = readdirSync(import.meta.dirname).filter(
  (file) => file.endsWith('.bench.ts') && file.startsWith(wanted),
);
if (files.length === 0) {
  console.error(`There is no case "${wanted}".`);
  process.exitCode = 1;
}

// Prints one line per case, without the logs of the measured code.
const print = console.log;
for (const level of ['log', 'info', 'time', 'timeEnd'] as const) console[level] = () => {};

function report(value: number, unit: string, limit: number, title: string): void {
  const isGood = value <= limit === (times === 1);
  print(`${isGood ? ' ' : '!'} ${value.toFixed(2)} ${unit}  (limit ${limit})  ${title}`);
  if (!isGood) process.exitCode = 1;
}

async function reportSize({ title, limit, weigh }: SizeBench): Promise<void> {
  const sizes = Object.entries(await weigh());
  const kB = (bytes: number) => bytes / 1000;
  report(times * kB(sizes.reduce((sum, [, bytes]) => sum + bytes, 0)), 'kB', limit, title);
  for (const [name, bytes] of sizes) print(`${kB(bytes).toFixed(1).padStart(10)} kB  ${name}`);
}

function processorTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}

for (const file of files) {
  if (file.endsWith('.browser.bench.ts')) {
    const { ratio, limit, title } = await measureInBrowser(file, times);
    report(ratio, 'times', limit, title);
    continue;
  }
  const { bench }: { bench: Bench | SizeBench } = await import(`./${file}`);
  if ('weigh' in bench) {
    await reportSize(bench);
  } else {
    const { ratio, limit, title } = await measure(bench, { processorTime, times });
    report(ratio, 'times', limit, title);
  }
}
