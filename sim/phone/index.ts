import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { FILE_SERVER_PORT, startFileServer } from './file-server';
import { APP_FOLDER, PhoneFiles, USER_FOLDER } from './files';
import { hostApps } from './host-apps';
import { JsonStore } from './json-store';
import { writeNozzlePatterns } from './nozzle-patterns';
import { RELAY_PORT, type Relay, startRelay } from './relay';
import type { PhoneContext } from './service';
import { services } from './services';

/** The cloud's first user is signed in on a phone that was just started. */
const FIRST_LOGIN = 'desktop-user-token';
const LANGUAGE_PACKS = fileURLToPath(new URL('../../main/lang', import.meta.url));

export interface PhoneOptions {
  /** The loopback address of both servers: the page finds the phone by it, as "remote_device_ip". */
  address?: string;
  relayPort?: number;
  filePort?: number;
  dataFolder?: string;
  keptNotices?: number;
}

export interface Phone extends PhoneContext {
  close(): Promise<void>;
}

/** A simulated phone: the native half of the app, for a page that runs in a desktop browser. */
export async function startPhone({
  address = '127.0.0.1',
  relayPort = RELAY_PORT,
  filePort = FILE_SERVER_PORT,
  dataFolder = '.data/phone',
  // Old notices are dropped, as frequent reports would fill the memory of a phone that runs for days.
  keptNotices = 1000,
}: PhoneOptions = {}): Promise<Phone> {
  const files = new PhoneFiles(join(dataFolder, 'files'));
  let relay: Relay | undefined;
  const phone: PhoneContext = {
    address,
    filePort,
    files,
    login: { token: FIRST_LOGIN },
    network: { wifi: 'Workshop', vpn: false },
    access: {
      bluetooth: true,
      location: true,
      mayUseBluetooth: true,
      mayUseLocation: true,
      isLocationPrecise: true,
      mayUseCamera: true,
      mayUseNetwork: true,
    },
    host: { contentId: hostApps.machines },
    notices: [],
    keptNotices,
    neighbours: [],
    store: (name, initial) => new JsonStore(join(dataFolder, 'stores', `${name}.json`), initial),
    push: (service, eventName, data) => relay?.push(service, eventName, data),
  };
  for (const folder of [APP_FOLDER, USER_FOLDER]) await files.makeFolder(folder);
  // On a real phone these files come with the app.
  await cp(LANGUAGE_PACKS, files.onDisk(`${APP_FOLDER}/main/lang`), { recursive: true });
  await writeNozzlePatterns(files);

  const running = Object.entries(services).map(([name, create]) => [name, create(phone)]);
  const fileServer = await startFileServer(phone, { address, port: filePort });
  try {
    relay = await startRelay(Object.fromEntries(running), { address, port: relayPort });
  } catch (error) {
    await fileServer.close();
    throw error;
  }
  return {
    ...phone,
    async close() {
      await Promise.all([relay?.close(), fileServer.close()]);
    },
  };
}
