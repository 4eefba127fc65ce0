import { vi } from 'vitest';
import type { FirmwareService } from '@/ext-framework/firmware/firmware-service';

/** For tests: the maker has published a version, and the phone gets its package at once. */
export function offerUpdate({ firmware }: { firmware: FirmwareService }, version: string): void {
  const id = firmware.mainFirmware;
  const file = { id, name: 'package.zip', url: '', md5: 'd41d', fileSize: 30, checked: true };
  firmware.checkResult = {
    ...{ shouldUpdate: true, latestVersion: version, changeLog: [], totalSize: 30 },
    ...{ forceUpdate: false, appVersionLow: false, finalStep: null },
    files: [file],
    versionMap: { [id]: version },
  };
  const blob = new Blob([`${JSON.stringify({ version })}\n`]);
  vi.spyOn(firmware, 'download').mockResolvedValue([{ ...file, blob }]);
}
