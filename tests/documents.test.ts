import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

// Readers find their way by the files that the documents name.

/** What the project makes: nobody finds it in a fresh copy. */
const made = ['.data/', 'dist/', 'style.css', 'describe.json'];

const folders = readdirSync('.', { withFileTypes: true })
  .filter((entry) => entry.isDirectory() && !/^(\.|node_modules$|dist$)/.test(entry.name))
  .map(({ name }) => name);
/** From the root. */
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

test('docs/where.md names whole paths, and members that these files have', () => {
  const rows = readFileSync('docs/where.md', 'utf8').split('\n').map(quoted);
  const lost = rows.flatMap((names) => {
    const files = names.filter(isFileName);
    const missing = files.filter((file) => !existsSync(file));
    const texts = files
      .filter((file) => existsSync(file) && statSync(file).isFile())
      .map((file) => readFileSync(file, 'utf8'));
    const members = names.filter((name) => /^[\w.]+$/.test(name) && !files.includes(name));
    return [...missing, ...members.filter((member) => !texts.some((text) => text.includes(member)))];
  });
  expect(lost).toEqual([]);
});
