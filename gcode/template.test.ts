// biome-ignore-all lint/suspicious/noTemplateCurlyInString: this is how templates are written
import { expect, test } from 'vitest';
import { compileTemplate } from './template';

const block = 'G0Q30\n<% if(useUAxis) { %>\nG100\n<% } %>\n';
/**
 * Gear 0 is falsy, so the template asks for it separately: 0 must give `M15 S0`, and a missing
 * gear nothing.
 */
const gear = "${(gear|| gear===0) ? 'M15 S'+gear: ''}";
const start = "${isProcessStartPoint ? 'G90' : 'G92 X' + startPoint.x + 'Y'+ startPoint.y}";

// The nested blocks show that a falsy inner condition drops just its own text, and a falsy outer
// one drops both. The case with `'}'` checks that a brace in quotes doesn't end its tag.
test.each([
  ['G0 U-${startU}', { startU: 12.5 }, 'G0 U-12.5'],
  ['a\n${none}\nb', { none: null }, 'a\n\nb'],
  ['${absent}${yes}${no}', { yes: true, no: false }, 'truefalse'],
  ['G0Z${-lift}', { lift: 0.3 }, 'G0Z-0.3'],
  ['<%= text %>', { text: '${x}\n' }, '${x}\n'],
  [block, { useUAxis: false }, 'G0Q30\n\n'],
  [block, { useUAxis: true }, 'G0Q30\n\nG100\n\n'],
  ['<% if(a) {%>1<% if(!b) { %>2<%}%>3<%}%>4', { a: 1, b: '' }, '1234'],
  ['<% if(a) {%>1<% if(!b) { %>2<%}%>3<%}%>4', { a: 1, b: 1 }, '134'],
  ['<% if(a) {%>1<% if(!b) { %>2<%}%>3<%}%>4', {}, '4'],
  [gear, { gear: 0 }, 'M15 S0'],
  [gear, {}, ''],
  [start, { startPoint: { x: 1, y: -2 } }, 'G92 X1Y-2'],
  ["${repeat > 1 ? 'G104 P' + repeat : ''}", { repeat: 3 }, 'G104 P3'],
  ["${!isWalkBorder && (a || b) ? '}': 'off'}", { b: 'x' }, '}'],
  ["${a !== 0 && a + 1.5 > 2 ? 'S1' : 'S0'}", { a: 1 }, 'S1'],
  ['${toString}', {}, ''],
])('%j with %o', (template, values, text) => {
  expect(compileTemplate(template)(values)).toBe(text);
});

// These templates compile and fail when they are filled in. The last reason is part of
// JavaScript's own error for reading `x` of undefined.
test.each([
  ["${'G0Y' + startY}", {}, 'missing'],
  ['S${power}', { power: Number.NaN }, 'not a number'],
  ['${startPoint.x}', {}, 'undefined'],
])('%j with %o is no command', (template, values, reason) => {
  expect(() => compileTemplate(template)(values)).toThrow(reason);
});

test.each(['${a b}', '${(a}', '${a = 1}', '<% while(a) { %><% } %>', '<% if(a) { %>', '<% } %>', '${}'])(
  '%j is refused',
  (template) => {
    // No values are passed: a malformed template must fail while it is compiled, with a message
    // that contains this word.
    expect(() => compileTemplate(template)).toThrow('template');
  },
);
