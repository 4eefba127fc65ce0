/** Words that can stand in any question and say nothing about its subject. */
const EVERYDAY = new Set(
  `a actually after all already also am an and any anyone anything are as ask asked asks at away be because
  become becomes been before being between bring brings brought but by can change changed changes choose
  chooses chosen come comes could decide decided decides determine determines did do does doesn don during
  each everyone exactly far for from get gets give gives go goes going had handle handled handles happen
  happened happens has have he her him his how i if in inside into is isn it its just keep keeps kept know
  known knows like look looks make makes many may me more much must my need needs no not now of on one
  only or out own put responsible s same say says see seen sees set she should show shown shows so some
  somebody someone something still t take taken takes taking tell tells than that the their them then there
  these they thing things this those through to too tries try until use used user uses using very want wanted wants
  was we were what when where whether which while who whose why will with without work working works would
  yet you your`.split(/\s+/),
);

/** Some names have several words, and machines are called by their names or by their models. */
const NAMES = [
  [/wi-fi/g, 'wifi'],
  [/g-code/g, 'gcode'],
  [/e-mail/g, 'email'],
  [/\bauto[ -](focus|save)/g, 'auto$1'],
  [/\blog(ged|ging)? (in|out|off)\b/g, 'login'],
  [/\bsign(ed|s|ing)?[ -](in|out)\b/g, 'login'],
  [/\b(used up|r[au]n(s|ning)? out|(is|are) out of)\b/g, 'runout'],
  // A link that breaks is lost, what breaks otherwise is broken.
  [/\b(wifi|connection|link|network) (breaks?( (down|off))?|broke|dies|drops|fails)\b/g, '$1 lost'],
  [/continuous integration/g, 'ci'],
  [/\b(heat|the) press\b|ew550/g, 'heatpress'],
  [/\bsablo mini\b|lr310|lr350/g, 'sablo'],
  [/\bsablo max\b|\btarvo( max uv)?\b|\bquintel\b|\buv laser\b|lr3\d0/g, 'laser'],
  [/fennow ?max/g, 'fennow'],
  [/cm420/g, 'gavro'],
  [/\bvelmora( plus)?\b|pv2[13]0/g, 'film'],
  [/pv220/g, 'uv'],
  // A printer makes prints, and a print is a job: "print" and "printer" must not be one word.
  [/\bprinters?\b/g, 'printmachine'],
];

const ENDING = /(ion|e?ment|ness|ing|est|er|ed|ly|y)$/;
/** A word without its ending: "copies" and "copy", "stopped" and "stop" are one word, "minimize" is "minimise". */
export function stemOf(word) {
  const single = word
    .replaceAll('iz', 'is')
    .replace(/ivity$/, 'ive')
    .replace(/ie[sd]$/, 'y')
    .replace(/(?<!s)s$/, '');
  return (single.length > 4 ? single.replace(ENDING, '') : single).replace(/e$/, '').replace(/(.)\1$/, '$1');
}

const stems = new Map([...EVERYDAY].map((word) => [word, '']));
function knownStemOf(word) {
  if (!stems.has(word)) stems.set(word, stemOf(word));
  return stems.get(word);
}

/** The stems of the words that tell something, also of those that names in code are made of. */
export function stemsOf(text) {
  const spaced = text.replace(/([a-z\d])([A-Z])/g, '$1 $2').toLowerCase();
  const named = NAMES.reduce((all, [name, word]) => all.replace(name, word), spaced);
  return (named.match(/[a-z\d]+/g) ?? []).map(knownStemOf).filter(Boolean);
}

const MACHINES = ['laser', 'sablo', 'fennow', 'gavro', 'film', 'uv', 'heatpress'].map(stemOf);

/** The lines of machines that a text names. */
export function machinesIn(text) {
  const named = stemsOf(text);
  return MACHINES.filter((machine) => named.includes(machine));
}
