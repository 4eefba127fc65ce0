import type { ModeConfigs } from '../modes';

export type FontStage = 'PLANNING' | 'BUILDING' | 'PUSHING' | 'WAITING_DEVICE' | 'WRITING' | 'VERIFYING';

/** What the machine has to know to fetch a package of glyphs. */
export interface FontSendRecord {
  url: string;
  pkg_len: number;
  pkg_crc32: string;
  glyph_cnt: number;
  preset_fingerprint: string;
  font_seq: number;
}

/** The machine, as seen by the code that supplements its font. */
export interface FontHost {
  getFontStatus(): Promise<unknown>;
  sendFontPackage(record: FontSendRecord): Promise<unknown>;
  /** The configurations that the machine is known to have. */
  getConfigMirror(): ModeConfigs;
  getFirmwareVersion(): string;
  declaresFontSupport(): boolean;
  emitProgress(stage: FontStage, extra?: object): void;
  logInfo(text: string, data?: object): void;
  logWarn(text: string, data?: object): void;
}
