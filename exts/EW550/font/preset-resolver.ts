import { safeCall } from '@/common/safe-call';
import type { FontPackageBackend } from './font-backend';
import {
  builtinPreset,
  normalizeFingerprint,
  type PresetRecord,
  type ResolvedPreset,
  validatePresetRecord,
} from './preset';

const keyOf = (fingerprint: string) => `ew550_preset_charset_${fingerprint}`;

/** Finds the font that a machine names by its fingerprint: built in, met before, or known to the cloud. */
export class PresetCharsetResolver {
  private readonly known = new Map([[builtinPreset.fingerprint, builtinPreset]]);

  constructor(
    private readonly backend?: Pick<FontPackageBackend, 'fetchPresetCharset'>,
    /** A function, as some web views refuse any access to the storage. */
    private readonly storage = (): Pick<Storage, 'getItem' | 'setItem'> => localStorage,
  ) {}

  /** Undefined for an unknown font. Never fails. */
  async resolve(fingerprint?: string): Promise<ResolvedPreset | undefined> {
    const wanted = normalizeFingerprint(fingerprint);
    if (!wanted) return undefined;
    const preset = this.known.get(wanted) ?? this.readStored(wanted) ?? (await this.fetch(wanted));
    if (preset) this.known.set(wanted, preset);
    return preset;
  }

  private readStored(wanted: string): ResolvedPreset | undefined {
    return safeCall(() => {
      const text = this.storage().getItem(keyOf(wanted));
      return text ? checked(JSON.parse(text), wanted) : undefined;
    });
  }

  private async fetch(wanted: string): Promise<ResolvedPreset | undefined> {
    try {
      const record = await this.backend?.fetchPresetCharset(wanted);
      if (!record) return undefined;
      const preset = checked(record, wanted);
      safeCall(() => this.storage().setItem(keyOf(wanted), JSON.stringify(record)));
      return preset;
    } catch {
      return undefined;
    }
  }
}

function checked(record: PresetRecord, wanted: string): ResolvedPreset {
  const preset = validatePresetRecord(record);
  if (preset.fingerprint !== wanted) throw new Error(`${preset.fingerprint} is not ${wanted}`);
  return preset;
}
