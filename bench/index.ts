import { readdirSync } from 'node:fs';
import { measureInBrowser } from './in-browser';
import { measure } from './measure';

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
console.log = () => {};

for (const file of files) {
  const isForBrowser = file.endsWith('.browser.bench.ts');
  const { title, limit, ratio } = await (isForBrowser
    ? measureInBrowser(file)
    : measure((await import(`./${file}`)).bench));
  const isGood = ratio <= limit;
  print(`${isGood ? ' ' : '!'} ${ratio.toFixed(2)} times  (limit ${limit})  ${title}`);
  if (!isGood) process.exitCode = 1;
}
