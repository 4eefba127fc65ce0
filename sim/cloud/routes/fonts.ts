/*
 * Builds font packages on request and puts them into the object store, from where the app
 * downloads them by the returned address. Both routes need a signed-in user, though they use
 * nothing of the account.
 */
import { crc32 } from 'node:zlib';
import { builtinPresetRecord } from '@/exts/EW550/font/builtin-charset';
import { type CloudCall, type CloudRoutes, Refusal, signedInUser, under } from '../route';

const NOTHING_DRAWABLE = 16_002;
/** How many glyphs fit into a package. */
const CAPACITY = 224;
/**
 * Each glyph takes a fixed slot that starts with the character in UTF-8 and is zero after it; no
 * real drawing is stored.
 */
const GLYPH_BYTES = 72;

/** The maker's fonts have nothing in the area for private use. */
const isDrawable = (character: string) => !/\p{Co}/u.test(character);

function buildPackage(call: CloudCall) {
  signedInUser(call);
  const { cloud, origin, body } = call;
  // Spreading splits by code point, so a character outside the basic plane stays whole.
  const characters = [...String(body.chars)];
  const drawn = characters.filter(isDrawable).slice(0, CAPACITY);
  if (!drawn.length) throw new Refusal(NOTHING_DRAWABLE, 'no character can be drawn');
  // With 230 drawable characters, 224 are kept, the package has 224 * 72 = 16128 bytes and
  // `truncated` is true. The six left over are not listed in `missing`.
  const content = Buffer.alloc(drawn.length * GLYPH_BYTES);
  for (const [at, character] of drawn.entries()) content.write(character, at * GLYPH_BYTES);
  const pkgCrc32 = crc32(content).toString(16);
  const path = `objects/fonts/${pkgCrc32}.bin`;
  cloud.objects.set(path, content);
  return {
    url: `${origin}/${path}`,
    pkgLen: content.length,
    pkgCrc32,
    glyphCnt: drawn.length,
    truncated: characters.filter(isDrawable).length > CAPACITY,
    presetFingerprint: body.presetFingerprint,
    missing: characters.filter((character) => !isDrawable(character)),
  };
}

/** The service that draws the characters that the display of a heat press lacks. */
export const fontRoutes: CloudRoutes = under(['orvel', 'device'], {
  'GET kelto-api/v1/device/user/font/preset': (call) => {
    signedInUser(call);
    if (call.query.get('fingerprint') === builtinPresetRecord.fingerprint) {
      return { preset24: builtinPresetRecord };
    }
    throw new Refusal(16_001, 'no such preset');
  },
  'POST kelto-api/v1/device/user/font/package': buildPackage,
});
