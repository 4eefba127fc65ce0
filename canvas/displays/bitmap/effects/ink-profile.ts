/*
 * Loads the WebAssembly colour engine and a paper profile, builds a transform from sRGB to CMYK
 * bytes and registers it through setInkEngine. The promise must be fulfilled before inkChannels is
 * called, as that throws without an engine.
 */
import { type InkEngine, setInkEngine } from './ink-channels';

// Made from FOGRA39L.ti3 by Kai-Uwe Behrmann, zlib licence, with Argyll's colprof.
export const PROFILE_FILE = new URL('./coated-paper.icc', import.meta.url);
export const ENGINE_FILE = new URL('../../../../node_modules/lcms-wasm/dist/lcms.wasm', import.meta.url);

let loading: Promise<void> | undefined;

/** Fetches the colour engine and its profile once, when inks are first asked for. */
export function loadInkProfile(): Promise<void> {
  // Simultaneous callers share one promise. A failure clears it so that a later call tries again,
  // and is rethrown so that those already waiting learn of it.
  loading ??= openProfile().then(setInkEngine, (error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

async function openProfile(): Promise<InkEngine> {
  const { INTENT_PERCEPTUAL, instantiate, TYPE_CMYK_8, TYPE_RGB_8 } = await import('lcms-wasm');
  const [wasmBinary, profile] = await Promise.all([readFile(ENGINE_FILE), readFile(PROFILE_FILE)]);
  const engine = await instantiate({ wasmBinary });
  const paper = engine.cmsOpenProfileFromMem(profile, profile.length);
  const screen = engine.cmsCreate_sRGBProfile();
  // A profile that can't be opened skips this call and ends in the error below.
  const transform =
    paper && engine.cmsCreateTransform(screen, TYPE_RGB_8, paper, TYPE_CMYK_8, INTENT_PERCEPTUAL, 0);
  if (!transform) throw new Error('The ink profile could not be opened');
  return (rgb, pixels) => engine.cmsDoTransform(transform, rgb, pixels);
}

export async function readFile(url: URL): Promise<Uint8Array> {
  // Node reads from disk, as its fetch doesn't support file URLs. Browsers have no such module and
  // fetch instead.
  const files = globalThis.process?.getBuiltinModule?.('node:fs');
  if (files) return files.readFileSync(url);
  const response = await fetch(url);
  if (!response.ok) throw new Error(`${url.pathname} answers ${response.status}`);
  return new Uint8Array(await response.arrayBuffer());
}
