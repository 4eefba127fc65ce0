/*
 * Turns RGB or CMYK samples into sRGB bytes with Little CMS running as WebAssembly. `initialize`
 * has to finish first: it loads the engine and opens the two profiles that later conversions
 * share. Each conversion then reduces its samples to plain colour bytes and sends them through a
 * transform that lives only for that call.
 */
import type { Lcms } from 'lcms-wasm';
import { ENGINE_FILE, PROFILE_FILE, readFile } from '@/canvas/displays/bitmap/effects/ink-profile';
import { createTaggedLogger } from '@/common/log';
import { singleFlight } from '@/common/timing';

type Samples = Uint8Array | Uint8ClampedArray | Uint16Array;

/**
 * The constants come from a module that is imported only during `initialize`, so they are kept
 * with the engine for the conversions.
 */
interface ColourEngine extends Lcms {
  readonly formats: { rgb: number; cmyk: number };
  readonly intent: number;
}

const logger = createTaggedLogger('[ColorConverter]');
const OUTPUT_CHANNELS = 3;
const MAX_16_BIT = 65_535;

/** Converts the pixels of print images to the colours of a screen. */
export class ColorConverter {
  private static instance?: ColorConverter;
  initialized = false;
  private engine?: ColourEngine;
  /**
   * Profiles are handles given out by the engine; 0 stands for none.
   */
  private sRGBProfile = 0;
  private cmykProfile = 0;

  static getInstance(): ColorConverter {
    ColorConverter.instance ??= new ColorConverter();
    return ColorConverter.instance;
  }

  readonly initialize = singleFlight(async (): Promise<void> => {
    if (this.initialized) {
      logger.error('初始化完成');
      return;
    }
    try {
      const { instantiate, TYPE_RGB_8: rgb, TYPE_CMYK_8: cmyk, ...lcms } = await import('lcms-wasm');
      const [wasmBinary, paper] = await Promise.all([readFile(ENGINE_FILE), readFile(PROFILE_FILE)]);
      const engine = await instantiate({ wasmBinary });
      logger.log('LCMS WASM 模块加载成功');
      this.engine = Object.assign(engine, { formats: { rgb, cmyk }, intent: lcms.INTENT_PERCEPTUAL });
      this.sRGBProfile = engine.cmsCreate_sRGBProfile();
      this.cmykProfile = engine.cmsOpenProfileFromMem(paper, paper.length);
      // The engine reports a profile that it can't open as 0 instead of throwing, so this must be
      // checked here. `initialized` is set only afterwards, and a failed start leaves conversions
      // refused.
      if (!this.sRGBProfile || !this.cmykProfile) throw new Error('ICC 配置文件加载失败');
      this.initialized = true;
    } catch (error) {
      logger.error('颜色转换器初始化失败:', error);
      throw error;
    }
  });

  /** Returns three bytes for each pixel. Uses the image's own profile if it has one, and ignores opacity. */
  convertProfile2sRGBICC(
    pixels: Samples,
    width: number,
    height: number,
    channels: number,
    inputProfile?: Uint8Array,
    colorSpace = 'rgb',
  ): Uint8Array {
    const { engine, sRGBProfile, cmykProfile } = this;
    if (!this.initialized || !engine) throw new Error('颜色转换器未初始化');
    const isRgb = colorSpace === 'rgb';
    const count = width * height;
    // The formats given to the engine have no room for a spare channel. RGBA 10, 200, 30, 128 must
    // arrive as 10, 200, 30, or all later pixels would be shifted.
    const samples = packed(toBytes(pixels), channels, isRgb ? 3 : 4);
    const own = inputProfile ? engine.cmsOpenProfileFromMem(inputProfile, inputProfile.length) : 0;
    // An embedded profile that can't be opened yields 0, and the standard one for the colour space
    // takes its place.
    const source = own || (isRgb ? sRGBProfile : cmykProfile);
    const { rgb, cmyk } = engine.formats;
    // Declared outside the `try` so that `finally` can tell whether there is a transform to
    // delete.
    let transform = 0;
    try {
      transform = engine.cmsCreateTransform(source, isRgb ? rgb : cmyk, sRGBProfile, rgb, engine.intent, 0);
      if (!transform) throw new Error('创建转换器失败');
      // The engine counts pixels here, not bytes: an image of 2 × 1 passes 2 and must return 6
      // bytes.
      const output = new Uint8Array(engine.cmsDoTransform(transform, samples, count));
      const expected = count * OUTPUT_CHANNELS;
      if (output.length === expected) return output;
      throw new Error(`输出数据大小不匹配: 预期 ${expected}, 实际 ${output.length}`);
    } catch (error) {
      logger.error('颜色转换失败:', error);
      throw error;
    } finally {
      // Memory inside the engine isn't garbage collected, so what this call opened is released on
      // failure too. The shared profiles stay open for the next conversion.
      if (transform) engine.cmsDeleteTransform(transform);
      if (own) engine.cmsCloseProfile(own);
    }
  }
}

/**
 * Dividing by 65535 rounds to the nearest byte, where dropping the low eight bits would cut off:
 * 255 becomes 1 instead of 0.
 */
export function toBytes(samples: Samples): Uint8Array {
  if (!(samples instanceof Uint16Array)) return new Uint8Array(samples);
  return Uint8Array.from(samples, (value) => Math.round((value / MAX_16_BIT) * 255));
}

/** Drops the channels that hold no colour. */
function packed(samples: Uint8Array, channels: number, colours: number): Uint8Array {
  if (channels === colours) return samples;
  // Relies on interleaved samples with the colours first. With five channels and four colours,
  // positions 0 to 3 stay and 4 goes, then 5 to 8 stay and 9 goes.
  return samples.filter((_, at) => at % channels < colours);
}
