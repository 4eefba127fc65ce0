declare module 'lcms-wasm' {
  /** Profiles and transforms are addresses in the engine's memory. 0 means a failure. */
  export interface Lcms {
    cmsOpenProfileFromMem(profile: Uint8Array, length: number): number;
    cmsCreate_sRGBProfile(): number;
    cmsCloseProfile(profile: number): void;
    cmsCreateTransform(
      input: number,
      inputFormat: number,
      output: number,
      outputFormat: number,
      intent: number,
      flags: number,
    ): number;
    cmsDeleteTransform(transform: number): void;
    /** Input and output have eight bits per channel, as in the formats below. */
    cmsDoTransform(transform: number, input: Uint8Array, pixels: number): Uint8Array;
  }

  export const TYPE_RGB_8: number;
  export const TYPE_CMYK_8: number;
  export const INTENT_PERCEPTUAL: number;

  export function instantiate(options?: {
    locateFile?(name: string): string;
    wasmBinary?: Uint8Array;
  }): Promise<Lcms>;
}
