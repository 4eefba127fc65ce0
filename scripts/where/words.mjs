/** They stand in every question, and tell nothing of its subject. */
const EVERYDAY = new Set(
  `a after all also am an and any app are as ask asked asks at away be because become becomes been before being between but by can change changed changes chosen
  come comes could decide decided decides determine determines did do does doesn don during each exactly far
  for from get gets give gives go goes going had handle handled handles happen happened happens has have he
  her him his how i if in inside into is isn it its just keep keeps kept know known knows like look looks made make
  makes many may me more much must my no not now of on one only or out own put responsible s same say says see seen sees
  she should show shown shows so some somebody someone something still t tell tells than that the their them then there
  these they thing things this those to too tries try until use used user uses using very want wanted wants was we were what
  when where whether which while who whose why will with without would you your`.split(/\s+/),
);

/** Readers and code have several words for the same thing. */
const SAME = [
  'picture photo photograph image bitmap',
  'popup dialog dialogue modal',
  'toast note hint snackbar',
  'machine device',
  'colour color',
  'combine merge union join weld',
  'sign login logout session',
  'error failure fault problem trouble wrong fail crash',
  'setting config configuration option preference',
  'start begin begun launch startup boot',
  'stop abort halt cancel',
  'pause interrupt',
  'delete remove unbind trash bin',
  'text label sentence wording caption',
  'password credential',
  'wifi wlan',
  'timeout limit patience maximum most highest longest',
  'simulated simulator simulate fake mock sim',
  'lid door cover flap hood',
  'engrave burn burnt engraver',
  'exhaust extractor ventilation fume smoke smoking',
  'sound beep beeper buzzer noise vibration',
  'damaged corrupt garbage rubbish nonsense unreadable broken defective',
  'loading spinner',
  'disabled grey gray greyed',
  'hot heat warm temperature overheated overheat',
  'finished done completed complete end ended over succeed succeeded success',
  'lost lose loses disappear gone drop vanish',
  'send sent transmit transfer',
  'large big huge size',
  'small tiny little',
  'past previous former old older earlier history',
  'material wood plywood acrylic glass leather workpiece',
  'forget forgot forgotten',
  'reach reachable connect connection link',
  'translate translation language',
  'shape display object element',
  'unit millimetre mm inch',
  'update upgrade',
  'cable usb',
  'alarm warning warn alert',
  'fire flame inflammable flammable',
  'guide tutorial',
  'draw drawn redrawn drawing',
  'light lamp brightness',
  'banned blocked clogged',
  'notify notification',
  'transparent transparency alpha',
  'clock date',
  'child children kid',
  'letter character glyph',
  'cleaner purifier',
  'find found discover',
  'bind bound',
  'sleep asleep slept standby',
  'attachment accessory',
  'another other different else second two both twice',
  'switch turn',
  'thick thickness height high',
  'straight straighten crooked distortion',
  'long duration time',
  'often frequency interval',
  'measure measured measurement detect',
  'permission permit allow allowed deny denied refuse refusal reject',
  'preview thumbnail',
  'percent percentage progress',
  'forced compulsory mandatory obligatory',
  'app application',
  'phone tablet',
  'save store stored storage remember',
  'folder directory',
  'design project',
  'job task',
  'press pressed tap tapped click',
  'resolution dpi density dense fine',
  'laser tarvo quintel',
  'film velmora pv210 pv230',
  'uv pv220',
  'gavro cm420',
  'heatpress ew550',
];

const lettersOf = (text) =>
  text
    .toLowerCase()
    .replaceAll('wi-fi', 'wifi')
    .replaceAll('g-code', 'gcode')
    .replaceAll('e-mail', 'email')
    .replaceAll('heat press', 'heatpress')
    .replace(/\blog(ged|ging)? (in|out|off)\b/g, 'login')
    .match(/[a-z\d]+/g) ?? [];
const ENDING = /(ation|e?ment|ness|ing|er|ed|y)$/;
/** Without its ending: "copies" and "copy", "stopped" and "stop" are one word. */
function endless(word) {
  const single = word.replace(/ie[sd]$/, 'y').replace(/(?<!s)s$/, '');
  return (single.length > 4 ? single.replace(ENDING, '') : single).replace(/e$/, '').replace(/(.)\1$/, '$1');
}

const firstOf = new Map(
  SAME.flatMap((group) => {
    const [first, ...others] = group.split(' ').map(endless);
    return others.map((other) => [other, first]);
  }),
);
const stemOf = (word) => firstOf.get(endless(word)) ?? endless(word);

/** The stems of the words that tell something, also of those that names in code are made of. */
export const stemsOf = (text) =>
  new Set(
    lettersOf(text.replace(/([a-z\d])([A-Z])/g, '$1 $2'))
      .filter((word) => !EVERYDAY.has(word))
      .map(stemOf),
  );
