import { existsSync } from 'node:fs';
import { rank } from './rank.mjs';
import { readText } from './read-text.mjs';

const isCode = (name) => /^[\w./-]+\.(ts|vue|mjs)$/.test(name) && existsSync(name);

/** The code files that an answer names, each with the function that stands ahead of it, if one does. */
function placesOf(answer) {
  const places = [];
  let members = [];
  for (const [, name] of answer.matchAll(/`([^`]+)`/g)) {
    if (/^\w+$/.test(name)) members.push(name);
    else {
      if (isCode(name))
        places.push(...(members.length ? members : ['']).map((member) => ({ path: name, member })));
      members = [];
    }
  }
  return places;
}

/** The line that declares a name, or has it first, with the comment above it. */
function declarationOf({ path, member }) {
  const lines = readText(path).split('\n');
  const declares = new RegExp(`^\\s*([a-z]+ )*${member}\\b(?!.*\\);$)\\W`);
  const declared = lines.findIndex((line) => declares.test(line));
  const at = declared < 0 ? lines.findIndex((line) => line.includes(member)) : declared;
  if (at < 0) return [];
  let first = at;
  while (/^\s*(\/?\*|\/\/)/.test(lines[first - 1] ?? '')) first--;
  const comment = lines.slice(first, at).join(' ');
  return { path, line: at + 1, text: comment.replace(/[/*\s]+/g, ' ').trim(), code: lines[at].trim() };
}

/** What a file says to the question, or of what it is about: what it exports. */
function subjectOf(notes, question) {
  const exported = notes.filter(({ code }) => code.startsWith('export '));
  const [asked] = rank(notes, question);
  return asked ?? exported.find(({ text }) => text) ?? exported[0] ?? notes[0] ?? [];
}

/** What the places that an answer names say themselves, so that the reader need not open them all. */
export const evidenceOf = (answer, notes, question) =>
  placesOf(answer).flatMap((place) =>
    place.member
      ? declarationOf(place)
      : subjectOf(
          notes.filter(({ path }) => path === place.path),
          question,
        ),
  );
