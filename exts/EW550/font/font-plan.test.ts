/*
 * Checks the steps that come before a font package is requested: planning, cutting the text to the
 * size limit, comparing material names and finding the preset. The planning cases share one table
 * and run against the built-in preset, so their characters are chosen by what that preset lacks.
 * The last test keeps its own map as storage and counts the calls to the cloud.
 */
import { expect, test, vi } from 'vitest';
import { builtinPresetRecord } from './builtin-charset';
import { capCharsToBytes, planFontSupplement } from './font-plan';
import { diffMaterialNames, normalizeMaterialNameSpaces } from './material-names';
import { builtinPreset, computeCharsetFingerprint } from './preset';
import { PresetCharsetResolver } from './preset-resolver';

const presetFingerprint = builtinPreset.fingerprint;
/** Chinese characters that the built-in font lacks. */
const rare = (count: number, from = 0x5000) =>
  Array.from({ length: 1000 }, (_, at) => String.fromCodePoint(from + at))
    .filter((character) => !builtinPreset.codepoints.has(character.codePointAt(0)!))
    .slice(0, count);

// In the case with too many characters, 40 new and 200 old ones make 240, above the capacity of
// 224, so only the new ones are packed.
test.each([
  {
    title: 'known characters',
    after: ['Mug 上'],
    font: { activeSeq: 3 },
    plan: { kind: 'SKIP_FONT', fontSeq: 3 },
  },
  {
    title: 'glyphs that are there',
    before: ['咖'],
    after: ['咖 😀'],
    font: { activeSeq: 5 },
    plan: { kind: 'SKIP_FONT' },
  },
  {
    title: 'glyphs that are not active',
    before: ['咖'],
    after: ['咖'],
    font: { activeSeq: 5, active: false },
    plan: { kind: 'NEED_PACK', fontSeq: 6, charset: ['咖'] },
  },
  {
    title: 'new names first',
    before: ['啡'],
    after: ['咖'],
    font: { activeSeq: 0 },
    plan: { kind: 'NEED_PACK', fontSeq: 1, charset: ['咖', '啡'], fellBackToExact: false },
  },
  {
    title: 'too many for one package',
    before: [rare(200).join('')],
    after: [rare(40, 0x6000).join('')],
    font: { activeSeq: 1 },
    plan: { kind: 'NEED_PACK', charset: rare(40, 0x6000), fellBackToExact: true },
  },
  {
    title: 'another font',
    after: ['A'],
    font: { activeSeq: 0, presetFingerprint: '' },
    plan: { kind: 'ABORT_FINGERPRINT_MISMATCH', deviceFp: '', localFp: presetFingerprint },
  },
])('plans for $title', ({ before = [], after, font, plan }) => {
  // The case's own font is spread last, so it can replace the matching fingerprint.
  const deviceFont = { presetFingerprint, ...font };
  const request = { deviceFont, preset24: builtinPreset, namesBefore: before, namesAfter: after };
  expect(planFontSupplement(request)).toMatchObject(plan);
});

test('a request stays below its limit, and short characters still find room', () => {
  const { chars, droppedLocally } = capCharsToBytes([...rare(700), 'é']);
  // Each rare character takes 3 bytes: 682 of them fill 2046 of the 2048 bytes and 18 are dropped.
  // The 2 bytes left are just enough for 'é', which makes 683.
  expect([[...chars].length, droppedLocally.length, chars.endsWith('é')]).toEqual([683, 18, true]);
});

test('names change by what a write adds, changes and deletes', () => {
  const known = {
    hotpress: {
      material: [
        { index: 2, name: 'B' },
        { index: 1, name: 'A', bname: 'a' },
      ],
    },
  };
  const after = (write: object) => diffMaterialNames(known, write);
  expect(after({ hotpress: { select: 2 } })).toMatchObject({ namesAfter: ['A', 'a', 'B'], changed: false });
  // The index '2' has to match the known number 2, and a changed Temp without a name leaves the
  // name as it was.
  expect(after({ hotpress: { material: [{ index: '2', Temp: 3 }] } }).changed).toBe(false);
  expect(after({ hotpressDelete: 1, vacuum: { material: [{ name: 'C' }] } })).toMatchObject({
    namesAfter: ['B', 'C'],
    changed: true,
  });
  const plain = { hotpress: { material: [{ index: 1, name: 'A b' }] } };
  // A write without special spaces comes back as the same object, not as a copy.
  expect(normalizeMaterialNameSpaces(plain)).toBe(plain);
  expect(normalizeMaterialNameSpaces({ hotpress: { material: [{ index: 1, name: 'A\u3000b' }] } })).toEqual(
    plain,
  );
});

test('a font that is not built in comes from the cloud once, and from the storage later', async () => {
  const codepoints = [66, 65];
  const fingerprint = computeCharsetFingerprint(codepoints);
  const record = { ...builtinPresetRecord, codepoints, fingerprint };
  const key = `ew550_preset_charset_${fingerprint}`;
  // The stored copy bears the right fingerprint but lacks 66, so it must be refused and fetched
  // again.
  const stored = new Map([[key, JSON.stringify({ ...record, codepoints: [65] })]]);
  const storage = () => ({
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, text: string) => void stored.set(name, text),
  });
  const fetchPresetCharset = vi.fn(async () => record);
  const resolver = new PresetCharsetResolver({ fetchPresetCharset }, storage);
  expect((await resolver.resolve(` ${fingerprint.toUpperCase()}`))?.codepoints).toEqual(new Set(codepoints));
  await resolver.resolve(fingerprint);
  // A new resolver remembers nothing, so it has to find the copy that the first one stored.
  await new PresetCharsetResolver({ fetchPresetCharset }, storage).resolve(fingerprint);
  expect(fetchPresetCharset).toHaveBeenCalledTimes(1);
  // The cloud answers with the same record for this other fingerprint, so the result is undefined
  // and nothing more is stored.
  expect(await resolver.resolve('0xffffffff')).toBeUndefined();
  expect([...stored.keys()]).toEqual([key]);
});
