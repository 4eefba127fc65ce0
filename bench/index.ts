import { readdirSync } from 'node:fs';
import { measureInBrowser } from './in-browser';
import { type Bench, measure, type SizeBench } from './measure';

// npm run bench [name]: runs the cases beside this file, `*.browser.bench.ts` in headless Chromium.
const [wanted = ''] = process.argv.slice(2);
const files = readdirSync(import.meta.dirname).filter(
  (file) => file.endsWith('.bench.ts') && file.startsWith(wanted),
);
if (files.length === 0) {
  console.error(`There is no case "${wanted}".`);
  process.exitCode = 1;
}

// One line per case: what the measured code has to say does not belong here.
const print = console.log;
for (const level of ['log', 'info', 'time', 'timeEnd'] as const) console[level] = () => {};

function report(value: number, unit: string, limit: number, title: string): void {
  const isGood = value <= limit;
  print(`${isGood ? ' ' : '!'} ${value.toFixed(2)} ${unit}  (limit ${limit})  ${title}`);
  if (!isGood) process.exitCode = 1;
}

async function reportSize({ title, limit, weigh }: SizeBench): Promise<void> {
  const sizes = Object.entries(await weigh());
  const kB = (bytes: number) => bytes / 1000;
  report(kB(sizes.reduce((sum, [, bytes]) => sum + bytes, 0)), 'kB', limit, title);
  for (const [name, bytes] of sizes) print(`${kB(bytes).toFixed(1).padStart(10)} kB  ${name}`);
}

for (const file of files) {
  if (file.endsWith('.browser.bench.ts')) {
    const { ratio, limit, title } = await measureInBrowser(file);
    report(ratio, 'times', limit, title);
    continue;
  }
  const { bench }: { bench: Bench | SizeBench } = await import(`./${file}`);
  if ('weigh' in bench) {
    await reportSize(bench);
  } else {
    const { ratio, limit, title } = await measure(bench);
    report(ratio, 'times', limit, title);
  }
}
