/**
 * Builds the icon font and its classes from glyphs.json: `node ui/icons/build.mjs`. For each glyph, glyphs.json names a
 * drawing of the Phosphor set (MIT), and "name/fill" means its filled version. Code points follow the alphabetical order of
 * the names, so a new name changes those after it. That is why font and classes are always built together.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import svg2ttf from 'svg2ttf';
import svgpath from 'svgpath';
import { compress } from 'wawoff2';

const FIRST_CODE_POINT = 0xea01;
const GRID = 256;
const UNITS_PER_EM = 1024;

const here = (path) => new URL(path, import.meta.url);
const glyphs = JSON.parse(readFileSync(here('glyphs.json'), 'utf8'));

function drawing(source) {
  const [name, weight = 'regular'] = source.split('/');
  const file = weight === 'regular' ? name : `${name}-${weight}`;
  const svg = readFileSync(
    here(`../../node_modules/@phosphor-icons/core/assets/${weight}/${file}.svg`),
    'utf8',
  );
  const path = [...svg.matchAll(/ d="([^"]+)"/g)].map((match) => match[1]).join('');
  const scale = UNITS_PER_EM / GRID;
  // In fonts the y axis points up.
  return svgpath(path).scale(scale, -scale).translate(0, UNITS_PER_EM).abs().round(1).toString();
}

const entries = Object.keys(glyphs)
  .sort()
  .map((name, index) => ({
    name,
    code: (FIRST_CODE_POINT + index).toString(16),
    path: drawing(glyphs[name]),
  }));

const font = `<svg xmlns="http://www.w3.org/2000/svg"><defs><font id="ovd-icons" horiz-adv-x="${UNITS_PER_EM}">
<font-face font-family="ovd-icons" units-per-em="${UNITS_PER_EM}" ascent="${UNITS_PER_EM}" descent="0"/><missing-glyph/>
${entries.map(({ name, code, path }) => `<glyph glyph-name="${name}" unicode="&#x${code};" d="${path}"/>`).join('\n')}
</font></defs></svg>`;

// With a fixed time stamp, the same glyphs always give the same file.
const ttf = svg2ttf(font, { ts: 0, version: '1.0' }).buffer;
writeFileSync(here('ovd-icons.woff2'), await compress(Buffer.from(ttf)));

const rules = entries.map(({ name, code }) => `.ovd-icon-${name}::before {\n  content: "\\${code}";\n}\n`);
writeFileSync(here('glyphs.css'), `/* Built by build.mjs. */\n${rules.join('\n')}`);
console.log(`${entries.length} glyphs`);
