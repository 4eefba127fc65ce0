import { readText } from './read-text.mjs';

const NAMES = /\b(?:extId|tagName|name): '([^']+)'/g;

/** The machines that a question names, each with its folder: users and code call them by different names. */
export function namedMachines(paths, question) {
  const asked = question.toLowerCase();
  const machines = paths
    .filter((path) => /^exts\/[^/]+\/model\.ts$/.test(path))
    .map((path) => ({
      folder: path.slice(0, path.lastIndexOf('/')),
      names: [...new Set([...readText(path).matchAll(NAMES)].map(([, name]) => name))],
    }));
  const namedAs = ({ names }) =>
    Math.max(0, ...names.filter((name) => asked.includes(name.toLowerCase())).map(({ length }) => length));
  // "Sablo Max" is no "Sablo".
  const longest = Math.max(...machines.map(namedAs));
  return machines
    .filter((machine) => longest > 0 && namedAs(machine) === longest)
    .map(({ folder, names }) => ({
      folder: `${folder}/`,
      text: `${names.join(', ')}: ${folder}/, what it adds to its line: ${folder}/definition.ts`,
    }));
}
