import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The icon font is made from this package before the build, which therefore doesn't see it. */
const DRAWN_FROM = join('node_modules', '@phosphor-icons', 'core');
/** These packages consist of one file that also contains the packages on which they depend. */
const BUNDLES = [join('node_modules', 'mqtt')];
const PACKAGE = /^.*node_modules[/\\](?:@[^/\\]+[/\\])?[^/\\]+/;
const LICENCE = /^(licen[cs]e|copying|notice)/i;

/** Notes which packages the builds put into the app, code and fonts. */
export function collectLicences() {
  const folders = new Set([DRAWN_FROM]);
  const plugin = {
    name: 'licences',
    generateBundle(_, bundle) {
      for (const { moduleIds, originalFileNames } of Object.values(bundle)) {
        for (const file of moduleIds ?? originalFileNames) {
          const [folder] = file.replace(/^\0[^/]*/, '').match(PACKAGE) ?? [];
          if (folder) folders.add(folder);
        }
      }
    },
  };
  return { plugin, text: () => licenceText(folders) };
}

const readPackage = (folder) => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));

function findPackage(name, from) {
  for (let folder = from; ; folder = dirname(folder)) {
    const found = join(folder, 'node_modules', name);
    if (existsSync(found)) return found;
    if (folder === dirname(folder)) return undefined;
  }
}

/** A package, and all that it depends on. */
function withDependencies(folder, found = new Set()) {
  if (found.has(folder)) return found;
  found.add(folder);
  for (const name of Object.keys(readPackage(folder).dependencies ?? {})) {
    const other = !name.startsWith('@types/') && findPackage(name, folder);
    if (other) withDependencies(other, found);
  }
  return found;
}

function licenceText(folders) {
  const all = [...folders].flatMap((folder) =>
    BUNDLES.some((bundle) => folder.endsWith(bundle)) ? [...withDependencies(folder)] : folder,
  );
  const texts = all.map((folder) => {
    const { name, version, license = '' } = readPackage(folder);
    const files = readdirSync(folder).filter((file) => LICENCE.test(file));
    const words = files.map((file) => readFileSync(join(folder, file), 'utf8').trim());
    return [`${name} ${version} (${license})`, ...words].join('\n\n');
  });
  return `${[...new Set(texts)].sort().join(`\n\n${'-'.repeat(80)}\n\n`)}\n`;
}
