import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import type { ProcessManager } from '@/ext-framework/contract/processing-services';
import type { ConfigWifiService, ExtService, ProcessingService } from './page-services';

// The call surface reaches devices only through what is installed here, so that it never imports the
// device layer, which in turn publishes through the surface.

type Getter<T> = () => T;

let extGetter: Getter<Ext | undefined> | undefined;
let extsGetter: Getter<Ext[]> | undefined;
let extLoader: ((extId: string) => Promise<Ext>) | undefined;

export function setExtGetter(getter: Getter<Ext | undefined>): void {
  extGetter = getter;
}

export function setExtsGetter(getter: Getter<Ext[]>): void {
  extsGetter = getter;
}

/** The loader loads an extension without connecting it. */
export function setExtLoader(loader: (extId: string) => Promise<Ext>): void {
  extLoader = loader;
}

export const findActiveExt = (): Ext | undefined => extGetter?.();

export function requireExt(): Ext {
  if (!extGetter) {
    throw new BusinessError(
      'NO_ACTIVE_DEVICE',
      'bridge ext getter not installed (call setExtGetter on app init)',
    );
  }
  const ext = extGetter();
  if (!ext) throw new BusinessError('NO_ACTIVE_DEVICE', 'no active device (ext getter returned undefined)');
  return ext;
}

function serialOf(ext: Ext): string {
  return String(ext.deviceInfo?.snCode ?? '');
}

export function findBySn(sn: string): Ext | undefined {
  const wanted = sn.toLowerCase();
  return extsGetter?.().find((ext) => serialOf(ext).toLowerCase() === wanted);
}

/** The active machine if it matches, else another one that does. */
export const findMeant = (isMeant: (ext: Ext) => unknown): Ext | undefined =>
  [extGetter?.(), ...(extsGetter?.() ?? [])].find((ext) => ext && isMeant(ext));

/** The machine that has the task. Several may be at work, and the active one may be another. */
const findByTask = (taskId?: string): Ext | undefined =>
  taskId ? findMeant(({ job }) => job?.state.taskId === taskId || job?.hasTask?.(taskId)) : undefined;

/** For a command that names a task and no machine. */
export const requireExtOfTask = (taskId?: string, orElse = requireExt): Ext => findByTask(taskId) ?? orElse();

function findOfModel(extIds: readonly string[], isMeant: (ext: Ext) => boolean): Ext | undefined {
  const loaded = extsGetter?.().filter(({ connected }) => connected) ?? [];
  const ofModel = [extGetter?.(), ...loaded].filter((ext) => ext !== undefined && extIds.includes(ext.id));
  return ofModel.find((ext) => isMeant(ext!)) ?? ofModel[0];
}

/**
 * The machine of the model for which an answer to a flame is meant: the one that has reported its flame last. It need not be
 * the active one. It may also be disconnected, or already have got an answer on the page.
 */
export function requireExtOnFire(extId: string): Ext {
  const flamed = (extsGetter?.() ?? [])
    .filter(({ id, deviceErrorManager }) => id === extId && deviceErrorManager.flameAt)
    .sort((a, b) => b.deviceErrorManager.flameAt! - a.deviceErrorManager.flameAt!);
  const isBurning = ({ deviceErrorManager }: Ext) => deviceErrorManager.hasFlame;
  return flamed.find(isBurning) ?? flamed[0] ?? requireExtToStop(extId);
}

/** For a stop on one model's own screens: it still reaches that model when the user has turned to another one. */
export function requireExtToStop(...extIds: string[]): Ext {
  const active = extGetter?.();
  const isMeant = (ext: Ext) =>
    ext === active || ext.isHeadAtJob || (ext.isInPVProcessing ?? ext.isInProcessing);
  const ext = findOfModel(extIds, isMeant);
  if (ext) return ext;
  requireExt();
  throw new BusinessError('COMMON_DISCONNECTED', `no ${extIds.join(' or ')} is connected`);
}

/** The loaded extension of exactly that device. Only without a serial number it is the active one. */
export function requireExtBySnStrict(sn?: string): Ext {
  if (!sn) return requireExt();
  const ext = findBySn(sn);
  if (!ext) throw new BusinessError('COMMON_DISCONNECTED', `no loaded ext matches snCode=${sn}`);
  return ext;
}
export const requireExtBySn = requireExtBySnStrict;

export function managerOf({ processManager }: Ext): ProcessManager {
  if (!processManager) {
    throw new BusinessError(
      'PROCESS_MANAGER_UNAVAILABLE',
      'ext.processManager is undefined on current device',
    );
  }
  return processManager;
}

export const requirePm = (): ProcessManager => managerOf(requireExt());

/** The process manager of the machine that a command names. */
export const requirePmBySn = (sn?: string): ProcessManager => managerOf(requireExtBySnStrict(sn));

/** This app names the tasks of lasers by model, serial number and time. */
const serialInTask = (taskId = '') => /_([^_]+)_\d{13}$/.exec(taskId)?.[1];

/**
 * As `requirePmBySn`, for commands that pause or cancel a job: also takes machines without a process manager. If the active
 * machine has not told its serial number yet, it may be the one that is named, and must be stoppable.
 */
export function requirePmToStop(
  sn?: string,
  meantTask?: string,
): Pick<ProcessManager, 'pauseProcessing' | 'cancelProcessing' | 'cancelUploadGCode'> {
  const active = extGetter?.();
  const isNameless = active !== undefined && !serialOf(active);
  const named = sn ? findBySn(sn) : findByTask(meantTask);
  const ext = named ?? (isNameless ? active : requireExtBySnStrict(sn || serialInTask(meantTask)));
  const { processManager, job } = ext;
  if (processManager || !job) return managerOf(ext);
  return {
    pauseProcessing: () => job.pause(),
    cancelProcessing: (taskId) => job.cancel(taskId),
    cancelUploadGCode: () => job.cancelUpload(),
  };
}

/** The function at a dotted path below `target`, bound to its owner. */
export function findMethod(target: unknown, path: string): ((...args: unknown[]) => unknown) | undefined {
  let owner: unknown;
  let member = target;
  for (const name of path.split('.')) {
    if (typeof member !== 'object' || member === null) return undefined;
    owner = member;
    member = (member as Record<string, unknown>)[name];
  }
  return typeof member === 'function' ? member.bind(owner) : undefined;
}

/**
 * Fails while the machine is at work: once it has left the account, this app could no longer stop it. A disconnected machine
 * can always be removed.
 */
export async function assertRemovable(ext: Ext | undefined): Promise<void> {
  if (ext?.connected === false) return;
  // Asks the machine itself, as the cloud may have lost its last report.
  await findMethod(ext, 'delivery.hearState')?.();
  const ensureIdle = findMethod(ext, 'ensureIdle');
  if (ensureIdle) await ensureIdle();
  else if (ext?.isInPVProcessing ?? ext?.isInProcessing) failAsBusy();
  // Between two steps of its job the machine reports that it is idle.
  if (ext?.isHeadAtJob) failAsBusy();
}

/**
 * Fails during a firmware update: if the machine was removed now, the user would be told of a failure, not that he must
 * leave it switched on.
 */
export function assertNotUpdating(ext: Ext | undefined): void {
  if (ext?.connected !== false && findMethod(ext, 'turns.isAt')?.('update')) failAsBusy();
}

export function failAsBusy(): never {
  throw new BusinessError('COMMON_BUSY', 'device is busy / working');
}

/** The loaded extension of a machine by its id in the account. */
export function findExtByAccountId(deviceId: string): Ext | undefined {
  return extsGetter?.().find(({ deviceInfo }) => deviceInfo?.id === deviceId);
}

/**
 * An extension that has the method: the active one, else a loaded one, else one of the candidates, loaded
 * without connecting. The current device never changes.
 */
export async function requireExtWithCapability(path: string, candidateExtIds: string[] = []): Promise<Ext> {
  const active = extGetter?.();
  if (findMethod(active, path)) return active!;

  const capable = extsGetter?.().filter((ext) => findMethod(ext, path)) ?? [];
  const loaded =
    capable.find((ext) => ext.connected) ?? capable.find((ext) => ext.instanceId.includes(':')) ?? capable[0];
  if (loaded) {
    console.warn(
      `[ext-helper] ${path}: ${active ? 'the active ext lacks it' : 'no active ext'}, using loaded instance`,
      { instanceId: loaded.instanceId, connected: loaded.connected },
      'without switching the current device',
    );
    return loaded;
  }

  for (const extId of extLoader ? candidateExtIds : []) {
    try {
      const ext = await extLoader!(extId);
      if (findMethod(ext, path)) {
        console.warn(`[ext-helper] ${path}: no loaded ext has it, loaded ${extId} without connecting`);
        return ext;
      }
      console.warn(`[ext-helper] ${path}: loaded ${extId}, but it lacks the method`);
    } catch (error) {
      console.warn(`[ext-helper] ${path}: loading ${extId} failed`, String(error));
    }
  }
  return requireExt();
}

/** The setter and the getter of one page-side service. */
function serviceSlot<T>(name: string, setter: string): [install: (service: T) => void, require: () => T] {
  let installed: T | undefined;
  return [
    (service) => {
      installed = service;
    },
    () => {
      if (!installed) {
        throw new BusinessError(
          'SERVICE_NOT_AVAILABLE',
          `${name} not installed (call ${setter} on app init)`,
        );
      }
      return installed;
    },
  ];
}

export const [setExtService, requireExtService] = serviceSlot<ExtService>('extService', 'setExtService');
export const [setConfigWifi, requireConfigWifi] = serviceSlot<ConfigWifiService>(
  'configWifi service',
  'setConfigWifi',
);
export const [setProcessingService, requireProcessingService] = serviceSlot<ProcessingService>(
  'processingService',
  'setProcessingService',
);
