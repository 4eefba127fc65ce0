/*
 * Sends drawings that each carry a hostile part through the loader in a real browser. A table of
 * parts feeds one test, which expects that no script runs, nothing is requested from `OUTSIDE`,
 * and the one good shape survives. Two more tests cover taps on the drawing's host and documents
 * fetched for `use` elements. The scripts share one global flag that isn't reset, so a script that
 * runs in one case also fails the checks after it.
 */
import { expect, test, vi } from 'vitest';
import '../../displays/all-displays';
import { loadSvg } from './load-svg';
import { parseSvg } from './outside-uses';
import { createSvgHost } from './svg-host';
import { leavesOf } from './svg-scene';

const SHAPE = '<path id="good" d="M0 0h10v10z"/>';
const RUN = 'globalThis.hostile = true';
const hasRun = () => 'hostile' in globalThis;
/** On the test's own server, so that a request would show. */
const OUTSIDE = `${location.origin}/hostile`;

/** Ten levels of ten copies each. */
const bomb = Array.from({ length: 10 }, (_, level) => {
  // Level 9 would hold 10^9 shapes. That is far above the limit of 50,000 copies, so its `use` is
  // removed as a whole instead of being filled in part.
  const inner = level === 0 ? SHAPE : `<use href="#level${level - 1}"/>`.repeat(10);
  return `<g id="level${level}">${inner}</g>`;
}).join('');

/** Each refers to the next one twice, and the last one leaves nothing of a shape. */
const clips = Array.from({ length: 40 }, (_, at) => {
  // Clip 39 names `clip40`, which doesn't exist. Its rectangle begins at 90, beside the path that
  // ends at 9. Code that follows both references anew each time would reach clip 39 on 2^39 ways.
  const next = `url(#clip${at + 1})`;
  return `<clipPath id="clip${at}" clip-path="${next}" mask="${next}"><rect x="${at === 39 ? 90 : 0}" width="9" height="9"/></clipPath>`;
}).join('');

/**
 * The key is the test's name, and the value is placed before the good shape. A part must not leave
 * a leaf of its own, as the test counts exactly one.
 */
const cases: Record<string, string> = {
  script: `<script>${RUN}</script>`,
  'script in a foreign object': `<foreignObject><img xmlns="http://www.w3.org/1999/xhtml" src="x" onerror="${RUN}"/></foreignObject>`,
  'html beside the shapes': `<iframe xmlns="http://www.w3.org/1999/xhtml" src="javascript:parent.hostile = true"/>`,
  'event attributes': `<g onload="${RUN}" onfocus="${RUN}" tabindex="0"><animate attributeName="x" dur="1ms" onbegin="${RUN}" onend="${RUN}"/></g>`,
  'an event attribute that an animation sets': `<g><set attributeName="onload" to="${RUN}"/></g>`,
  'a link to a script': `<a href="javascript:${RUN}"><title>x</title></a>`,
  'an outside picture': `<image href="${OUTSIDE}" width="9" height="9"/><image xmlns:l="http://www.w3.org/1999/xlink" l:href="${OUTSIDE}" width="9" height="9"/>`,
  'an outside filter picture': `<filter id="f"><feImage href="${OUTSIDE}"/></filter><g filter="url(#f)"/>`,
  'outside paints': `<g fill="url(${OUTSIDE}#a)" style="mask:url('${OUTSIDE}#b')" filter="url(${OUTSIDE}#c"/>`,
  'an imported style sheet': `<style>@import "${OUTSIDE}"; @im\\70ort url(${OUTSIDE});</style>`,
  'style sheets that load pictures': `<style>* { mask-image: url(${OUTSIDE}); cursor: u\\72l("${OUTSIDE}"), auto; background: image-set("${OUTSIDE}" 1x) }</style>`,
  'an outside font': `<style>@font-face { font-family: x; src: url(${OUTSIDE}) } text { font-family: x }</style><text>${' '}</text>`,
  'styles for the page': `<style>:host { visibility: visible !important; background: url(${OUTSIDE}) }</style>`,
  'uses without https': `<use href="${OUTSIDE}#a"/><use href="//${location.host}/hostile#a"/>`,
  'uses that hold themselves': '<g id="a"><use href="#b"/></g><g id="b"><use href="#a"/></g>',
  'a bomb of clip paths': `${clips}<path d="M0 0h9v9z" clip-path="url(#clip0)"/>`,
  'a bomb of uses': `<defs>${bomb}</defs><use href="#level9"/>`,
};

test.each(Object.entries(cases))('%s: only that part is lost', async (_name, part) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Not awaited yet, so that a frame can pass while the drawing is still being loaded.
  const loading = loadSvg({
    source: parseSvg(`<svg xmlns="http://www.w3.org/2000/svg">${part}${SHAPE}</svg>`),
  });
  // Anything added to the page would begin to load now.
  await new Promise((resolve) => requestAnimationFrame(resolve));
  const { result } = await loading;
  // Fails both if the good shape was lost with the part and if something of the part was drawn.
  expect(leavesOf(result!)).toHaveLength(1);
  // Error and animation events come later than the loading itself, so they get a moment before the
  // flag is read.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(hasRun()).toBe(false);
  const requests = performance.getEntriesByType('resource').map(({ name }) => name);
  expect(requests.filter((name) => name.startsWith(OUTSIDE))).toEqual([]);
});

test('parts that say they are visible take no taps while the drawing is read', () => {
  const cover = '<rect style="visibility:visible;pointer-events:all" width="999" height="999"/>';
  const place = 'position:fixed;left:0;top:0;width:100vw;height:100vh';
  // This skips `prepareSvg`, so the styles arrive as written and the host alone has to hold them
  // back.
  const host = createSvgHost(
    parseSvg(`<svg xmlns="http://www.w3.org/2000/svg" style="${place}">${cover}</svg>`),
  );
  document.body.append(host);
  // The document reports a hit within a shadow tree as a hit on its host. The point lies well
  // inside the cover.
  expect(document.elementFromPoint(50, 50)).not.toBe(host);
  host.remove();
});

test('what uses name elsewhere is fetched over https, and cleaned as well', async () => {
  const asked: string[] = [];
  const fetchDocument = async (url: string) => {
    asked.push(url);
    return `<svg xmlns="http://www.w3.org/2000/svg" onload="${RUN}"><symbol id="a">${SHAPE}</symbol>
      <g id="b"><script>${RUN}</script><use href="https://other.example/#c"/></g></svg>`;
  };
  const uses = ['a', 'b', 'gone'].map((id) => `<use href="https://icons.example/all.svg#${id}"/>`);
  const source = parseSvg(`<svg xmlns="http://www.w3.org/2000/svg">${uses.join('')}</svg>`);
  const { result } = await loadSvg({ source, fetchDocument });
  // Three `use` elements share one address once the part after `#` is cut off, so it is asked
  // once. The address inside of the fetched document isn't followed.
  expect(asked).toEqual(['https://icons.example/all.svg']);
  // The leaf comes from `a`. `b` is empty once its script and its outside `use` are gone, and
  // `gone` has no target.
  expect(leavesOf(result!)).toHaveLength(1);
  expect(hasRun()).toBe(false);
});
