/*
 * Keeps the preset file in the printer's folder at least as new as `ripUserConfig`. It is written
 * when it is missing, cannot be read, or has no version or an older one; a failure to write is
 * passed on to the caller.
 */
import type { Logger } from '@/common/log';
import { compareVersion } from '@/common/versions';
import type { PrinterFiles } from '../../printer-core/phone';
import { uvFiles } from '../model/files';
import { ripUserConfig } from './rip-user-config';

interface Target {
  files: Pick<PrinterFiles, 'exists' | 'read2JSON' | 'writeJSON'>;
  logger: Logger;
  folder: string;
}

/** Presets of the same or a newer version stay in the folder, whatever they contain. */
export async function migrateUserConfigIfNeeded({ files, logger, folder }: Target): Promise<void> {
  const path = `${folder}/${uvFiles.userConfig}`;
  const { version } = ripUserConfig;
  const write = async (reason: string, ...details: unknown[]) => {
    await files.writeJSON(path, ripUserConfig);
    logger.log(reason, ...details);
  };
  if (!(await files.exists(path))) return write('userConfig initialized', version);
  let found: string | undefined;
  try {
    const stored = await files.read2JSON<{ version?: unknown } | null>(path);
    // A version stored as a number becomes text for the comparison; a missing one, or a file
    // holding just null, leads to a rewrite.
    found = stored?.version ? String(stored.version) : undefined;
  } catch (error) {
    return write('userConfig reset (corrupted)', error);
  }
  if (!found || compareVersion(found, version) < 0) await write('userConfig migrated', found, version);
}
