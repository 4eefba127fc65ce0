/*
 * Simulates the font store of a press: an order to load a package is acknowledged at once, while
 * fetching, checking and installing go on in the background and end in a notice. The sequence
 * number of the last installed package decides which names `check` lets through, and `reset` takes
 * it back to 0.
 */
import { crc32 } from 'node:zlib';
import { builtinPresetRecord } from '@/exts/EW550/font/builtin-charset';
import type { FontSendRecord } from '@/exts/EW550/font/font-host';
import type { Machine } from '../machine';
import { command, type MachineCalls, MachineRefusal } from '../request';

/** The results for a package, in the words of the firmware. */
const ACTIVE = 0;
const NOT_LOADED = 2;
const DAMAGED = 3;

const BURN_MS = 300;

/** The font of a simulated press, and the glyphs that it is given. */
export function createFont(machine: Machine, switches: { fontBusy: boolean; fontReportLost: boolean }) {
  const font = { activeSeq: 0, glyphCount: 0 };
  let isLoading = false;

  async function load({ url, pkg_len, pkg_crc32, glyph_cnt, font_seq }: FontSendRecord): Promise<number> {
    const reply = await fetch(url).catch(() => undefined);
    if (!reply?.ok) return NOT_LOADED;
    const content = new Uint8Array(await reply.arrayBuffer());
    await new Promise((resolve) => setTimeout(resolve, BURN_MS));
    // The checksum is compared as lowercase hex without leading zeros: 0x00ab12cd has to arrive as
    // "ab12cd".
    if (content.length !== pkg_len || crc32(content).toString(16) !== pkg_crc32) return DAMAGED;
    Object.assign(font, { activeSeq: font_seq, glyphCount: glyph_cnt });
    return ACTIVE;
  }

  async function take(sent: FontSendRecord): Promise<void> {
    isLoading = true;
    const result = switches.fontReportLost ? undefined : await load(sent);
    isLoading = false;
    // The state is spread after loading, so the notice carries the new sequence number on success
    // and the former one otherwise.
    if (result !== undefined) machine.notice('FONT', 'REPORT', { fontSeq: sent.font_seq, result, ...font });
  }

  const calls: MachineCalls = {
    'GET /device/font': () => ({
      info: {
        activeSeq: font.activeSeq,
        active: font.activeSeq > 0,
        presetFingerprint: builtinPresetRecord.fingerprint,
      },
    }),
    'POST /device/font': command((_, { data }) => {
      if (isLoading || switches.fontBusy) throw new MachineRefusal(409, 'another font is loading');
      // Not awaited, but `isLoading` is set before the first pause, so the very next order already
      // gets 409.
      void take(data);
      return {};
    }),
  };
  return {
    calls,
    /** Names that need glyphs which aren't there yet are refused. */
    check(fontSeq = 0): void {
      // With 3 active, a name that needs 3 passes and one that needs 4 is refused.
      if (fontSeq > font.activeSeq) throw new MachineRefusal(428, 'font supplement not ready');
    },
    reset(): void {
      Object.assign(font, { activeSeq: 0, glyphCount: 0 });
    },
  };
}
