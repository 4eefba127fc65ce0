/*
 * Puts together the accessory service of a machine and hangs it on the machine's ext. A single
 * command channel and a single platform upgrader serve all parts: the purifier watch can thus
 * outdate the answers that the commands would reuse, and progress reports reach the upgrader that
 * is handling the upload. Firmware takes one of several routes, chosen by accessory, and every
 * installation is noted while it runs. On each connection, an installation that was left running
 * is picked up from its note and followed to its end.
 */
import { purifierGearOf } from '@/gcode/job/accessories';
import type { DeviceExtBase } from '../core/base/device-ext-base';
import { AccessoryFirmwareId } from '../firmware/accessory-firmware';
import { isInstalled } from '../firmware/installed-version';
import { buildCheckPackages } from '../firmware/package-versions';
import { accLog } from './accessory-log';
import type { AccessoryService } from './accessory-service';
import { type Clock, systemClock } from './clock';
import { CommandChannel } from './command/command-channel';
import { createAccessInfo } from './purifier/access-info';
import { purifierOf } from './purifier/purifier-record';
import { PurifierWatch } from './purifier/purifier-watch';
import { burnAccessoryFirmwareDirect, followOrderedBurning } from './upgrade/direct-burn';
import { awaitLeftBurning, noteBurning } from './upgrade/left-burning';
import { PlatformAccessoryUpgrader } from './upgrade/platform-upgrader';
import { PurifierFirmwareUpgrade } from './upgrade/purifier-upgrade';
import { chooseAccessoryUpgradeRoute, platformAccessoryIds } from './upgrade/routes';

/**
 * Keyed by upgrade route. The platform route has no entry, so it must be handled before this table
 * is used.
 */
const burnModes = { fileTransfer: 'fileTransfer', passthrough: 'http8080' } as const;

/** For the constructor of a model whose machines carry accessories. */
export function installAccessoryService(ext: DeviceExtBase, clock: Clock = systemClock): void {
  ext.accessories = createAccessoryService(ext, clock);
}

function createAccessoryService(ext: DeviceExtBase, clock: Clock): AccessoryService {
  const platform = new PlatformAccessoryUpgrader(ext, clock);
  const firmwareUpgrade = new PurifierFirmwareUpgrade(ext, clock);
  const channel = new CommandChannel(ext, clock);
  ext.on('connected', () =>
    awaitLeftBurning(ext, ({ id, fileSize = 0 }) => {
      // The note holds only id and size. That is enough here, because the installation is only
      // followed and no firmware is sent, so the blob can stay empty.
      const file = { id, fileSize, name: '', url: '', md5: '', checked: true, blob: new Blob() };
      // Noted again, so that the note is removed at the end. Otherwise a failed installation would look like a running one.
      const follow = (onProgress: (share: number) => void) =>
        noteBurning(ext, file, async () => {
          // Progress covers this file alone: it starts at 0 and its total is the file's own size.
          const burn = { file, offset: 0, total: fileSize, onProgress };
          const route = chooseAccessoryUpgradeRoute(ext, id);
          if (route === 'platform') return platform.waitUpgradeFinish(platformAccessoryIds[id]!, burn);
          return followOrderedBurning(ext, burn, { mode: burnModes[route], clock });
        });
      // Only the purifier's progress is passed on to its upgrade object. Other accessories are
      // followed as well, but their progress is dropped.
      return id === AccessoryFirmwareId.BigPurifier
        ? firmwareUpgrade.follow(follow)
        : follow(() => undefined);
    }),
  );
  return {
    accessInfo: createAccessInfo(ext, channel, clock),
    purifier: new PurifierWatch(ext, clock, () => channel.clearAccessoryReadCache()),
    firmwareUpgrade,
    firmwareHooks: {
      buildCheckPackages,
      // Offset and total place this file within a larger upload, so they are handed on unchanged
      // to either route.
      async upload(file, offset, total, onProgress) {
        const route = chooseAccessoryUpgradeRoute(ext, file.id);
        accLog(ext, 'fw', `upload route => ${route}`);
        const isBurnt = await noteBurning(ext, file, (onOrder) => {
          const burn = { file, offset, total, onProgress, onOrder };
          return route === 'platform'
            ? platform.upload(burn)
            : burnAccessoryFirmwareDirect(ext, burn, { mode: burnModes[route], clock });
        });
        // The machine is asked for the version only if the burning did not report success.
        return isBurnt || hasBurntUnseen(ext, file.id);
      },
      feedProgress: (report) => platform.feedProgress(report),
      feedAccessoryMessageReport: () => platform.feedAccessoryMessageReport(),
    },
    async getAccessoriesGcode() {
      // The user's gear is stored by serial number, so without one there is none.
      const storage = purifierOf(ext)?.snCode ? localStorage : { getItem: () => null };
      // For gear 2 the head would be "M9039 C2". The tail is the same whatever the user has
      // chosen.
      const program = { head: `M9039 C${purifierGearOf(ext.deviceInfo, storage)}`, tail: 'M9039 C0' };
      accLog(ext, 'gcode', 'head:', program.head, '| tail:', program.tail);
      return program;
    },
  };
}

/**
 * Whether the firmware was installed although the phone has not seen it, because it slept or answers got lost. Only the
 * purifier reports its version.
 */
async function hasBurntUnseen(ext: DeviceExtBase, id: string): Promise<boolean> {
  // The version that the current upgrade should bring. If none is known, there is nothing to
  // compare with and the upload counts as failed.
  const target = ext.firmware?.upgradeSource?.versionMap?.[id];
  if (id !== AccessoryFirmwareId.BigPurifier || !target || !ext.connected) return false;
  const { purifierVersion = '' } = await ext.getPurifierInfo();
  return isInstalled(purifierVersion, target);
}
