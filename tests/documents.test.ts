import { execFile } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

// Readers find their way by the files that the documents name.

/** Files that the project creates: a fresh copy doesn't have them. */
const made = ['.data/', 'dist/', 'style.css', 'describe.json'];

const folders = readdirSync('.', { withFileTypes: true })
  .filter((entry) => entry.isDirectory() && !/^(\.|node_modules$|dist$)/.test(entry.name))
  .map(({ name }) => name);
/** The paths of all files, from the root. */
const paths = folders.flatMap((folder) => [
  folder,
  ...readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((path) => `${folder}/${path}`),
]);
const documents = ['README.md', 'ARCHITECTURE.md', ...paths.filter((path) => path.endsWith('.md'))];

const quoted = (text: string) => [...text.matchAll(/`([^`\n]+)`/g)].map(([, name]) => name!);
const isFileName = (name: string) => /^[\w./-]+(\.(ts|vue|mjs|json|css|html|md)|\/)$/.test(name);

test.each(documents)('%s names files that are there', (document) => {
  const text = readFileSync(document, 'utf8').replace(/```[\s\S]*?```/g, '');
  const folder = dirname(document);
  // A folder's document also speaks of the folders beside it.
  const around = join(folder, '..').replace(/^\.+$/, '');
  const isThere = (name: string) =>
    existsSync(name) ||
    existsSync(join(folder, name)) ||
    paths.some((path) => path.startsWith(around) && `/${path}`.endsWith(`/${name.replace(/\/$/, '')}`));
  const names = quoted(text)
    .filter((name) => isFileName(name) && !made.includes(name))
    .map((name) => name.replace(/^\//, ''));
  const links = [...text.matchAll(/\]\(([^):#]+)\)/g)].map(([, link]) => join(folder, link!));

  expect(names.filter((name) => !isThere(name))).toEqual([]);
  expect(links.filter((link) => !existsSync(link))).toEqual([]);
});

const guides = readdirSync('docs').filter((name) => name.startsWith('where'));

test.each(guides)('docs/%s names whole paths, and members that these files have', (guide) => {
  const rows = readFileSync(`docs/${guide}`, 'utf8').split('\n').map(quoted);
  const lost = rows.flatMap((names) => {
    const files = names.filter((name) => isFileName(name) && !made.includes(name));
    const missing = files.filter((file) => !existsSync(file));
    const texts = files
      .filter((file) => existsSync(file) && statSync(file).isFile())
      .map((file) => readFileSync(file, 'utf8'));
    const members = names.filter((name) => /^[\w.]+$/.test(name) && !files.includes(name));
    return [...missing, ...members.filter((member) => !texts.some((text) => text.includes(member)))];
  });
  expect(lost).toEqual([]);
});

test.concurrent.each([
  ['task finished', /device\.message\.task_finish_title[\s\S]*message-center\.ts:\d+[\s\S]*`postJobMessage`/],
  // The code names such an alarm by its middle part.
  ['excessively high ambient', /MASTER_TEMP_VALUE_TOO_HIGH\.title[\s\S]*older-names\.ts:\d+/],
  ['what does the button Update now do', /device\.firmware\.update_now/],
  // The file's own words about the function that a document names for it.
  ['Why does the Fennow want its extractor?', /checks\/rules\.ts:\d+ {2}isNeedSmokingFan: /],
  ['who checks that a downloaded extension is genuine', /never downloaded/],
  // The question has other words than the answer.
  ['what happens to a cancel when the wifi is gone', /stopRunning[\s\S]*machine-stops\.ts:\d+/],
  ['who decides how fine a picture is burnt', /gcode\/job\/density\.ts:\d+/],
  // "Delete", "remove" and "unbind" mean the same.
  ['what is asked before a machine is deleted', /ask-to-unbind\.ts:\d+/],
  // "Press" means a tap here, and not the heat press.
  ['what happens if I press start twice', /decides what\n {2}start is tapped twice/],
  // No language pack has this text.
  ['Timed out', /race-timeout\.ts:\d+/],
  // A name from the code has to match exactly.
  ['what does NO_ACTIVE_DEVICE mean', /device-access\.ts:\d+ .*NO_ACTIVE_DEVICE/],
  // A name alone asks for its definition, not for its uses.
  ['deviceGate', /^\s*Defined in\n {2}exts\/LR310\/wire\/device-checks\.ts:\d+/],
  // An answer that is cut short still names its places.
  ['who decides how a machine is set up', /…\n {4}\w+ [\w/.-]+:\d+/],
  // Answers about other machines come later.
  ['how does the Gavro cut and print', /Who decides what\n {2}Gavro: /],
  ['how does one bake a cake', /no line speaks of "bake" or "cake"/],
  // The name of a machine is no subject: a print is a job, and "Max" is not the most.
  ['how many prints can a Fennow Max keep', /MAX_TASKS = 15/],
  // Numbers with a name are found without a comment, and colours in style sheets.
  ['how often is the wheel of a year in the calendar settled', /SETTLE_MS = 200/],
  ['where are the colours of the dark mode', /ui\/foundation\/tokens\.css:\d+/],
  // A photo is a picture, and no document speaks of this.
  ['which mark does the simulated phone find on a photo', /sim\/phone\/.*bed/],
  // Whole files are searched: no document names this one.
  ['how can a placeholder in a machine program be left out under a condition', /gcode\/template\.ts:\d+/],
  // "Used up" means empty.
  ['what if the film is used up in a print', /decides what\n {2}.*film.* runs out/],
  // Tests come first where they are asked for, and a link that breaks is lost.
  ['which test shows that a connection breaks', /^\s*Tests see to it that\n.*lost/],
  // What happens to something when: the lines of docs/where-when.md come first.
  [
    'what happens to a cleaning when the lid is opened',
    /decides what\n {2}the lid is opened.* during a cleaning/,
  ],
  // A whole sentence comes before the shorter texts that stand in it.
  [
    '"Insufficient device disk space for this job. Switch to print-while-transfer mode or free device cache, then try again."',
    /Texts of the screen\n {2}"Insufficient device disk space/,
  ],
  // The code puts this text's key together.
  ['The device then works only with its safety key in place.', /ask-to-enable\.ts:\d+/],
  // The lines that decide, with what their names stand for.
  [
    'is an ink of the UV printer shown as low',
    /supply-texts\.ts:\d+ .*inkStatusKey[\s\S]*isSlightlyLow\(slot\)/,
  ],
])('npm run where -- %s', async (question, answer) => {
  const { stdout } = await promisify(execFile)('node', ['scripts/where.mjs', question]);
  expect(stdout).toMatch(answer);
});
