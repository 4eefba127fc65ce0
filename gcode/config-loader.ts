/*
 * Finds the G-code configuration of a model among those imported here. The model gives its series,
 * and series and folder make a path that is looked up in a fixed table; without an entry there,
 * the base configuration of the series is taken. Each result is kept per model, so later calls get
 * the same object. A model without a series fails, as does one that has neither its own entry nor
 * a base to fall back on.
 */
import type { DeviceGcodeConfig } from './device-config';
import { DEVICE_SERIES, type GcodeSeries } from './device-type';
import { config as brisel } from './devices/brisel-series/brisel/config';
import { config as calder } from './devices/calder-series/calder/config';
import { config as calderPro } from './devices/calder-series/calderpro/config';
import { config as calderPro2 } from './devices/calder-series/calderpro2/config';
import { config as fennow } from './devices/fennow-series/fennow/config';
import { config as lrBase } from './devices/lr-series/base/config';
import { config as lr330 } from './devices/lr-series/lr330/config';
import { config as lr360 } from './devices/lr-series/lr360/config';
import { config as lr380 } from './devices/lr-series/lr380/config';
import { config as lr390 } from './devices/lr-series/lr390/config';
import { config as lr390Class4 } from './devices/lr-series/lr390-class-4/config';
import { config as sabloMax } from './devices/lr-series/sablomax/config';
import { config as marrelBase } from './devices/marrel-series/base/config';
import { config as halvik } from './devices/marrel-series/halvik/config';
import { config as marrelS } from './devices/marrel-series/marrels/config';
import { GeneratorLogger } from './generator-logger';

/**
 * Keys must equal what configPath builds, letter for letter, or the entry is never found. Only the
 * lr and marrel series have a base here, so in the other series a model without its own entry
 * makes loadConfig fail.
 */
const DEVICE_CONFIG_MODULES: Readonly<Partial<Record<string, DeviceGcodeConfig>>> = {
  'devices/calder-series/calder/config/index': calder,
  'devices/calder-series/calderpro/config/index': calderPro,
  'devices/calder-series/calderpro2/config/index': calderPro2,
  'devices/lr-series/base/config/index': lrBase,
  'devices/lr-series/sablomax/config/index': sabloMax,
  'devices/lr-series/lr330/config/index': lr330,
  'devices/lr-series/lr360/config/index': lr360,
  'devices/lr-series/lr380/config/index': lr380,
  'devices/lr-series/lr390/config/index': lr390,
  'devices/lr-series/lr390-class-4/config/index': lr390Class4,
  'devices/fennow-series/fennow/config/index': fennow,
  'devices/marrel-series/base/config/index': marrelBase,
  'devices/marrel-series/halvik/config/index': halvik,
  'devices/marrel-series/marrels/config/index': marrelS,
  'devices/brisel-series/brisel/config/index': brisel,
};

/** The models whose folder is not their name in lower case. */
const CONFIG_FOLDER_OVERRIDES: Partial<Record<string, string>> = {
  'CalderPro 2.0': 'calderpro2',
  FennowMax: 'fennow',
};

/**
 * The overrides are matched by exact name: 'CalderPro 2.0' gives 'calderpro2', where lower case
 * alone would give 'calderpro 2.0', a folder that no key has.
 */
export const getConfigFolder = (deviceType: string): string =>
  CONFIG_FOLDER_OVERRIDES[deviceType] ?? deviceType.toLowerCase();

const configPath = (series: GcodeSeries, folder: string) => `devices/${series}/${folder}/config/index`;

const loaded = new Map<string, DeviceGcodeConfig>();

/** The model's own configuration, or the base one of its series. */
export function loadConfig(deviceType: string): DeviceGcodeConfig {
  const series = getDeviceSeries(deviceType);
  const key = `${series}:${deviceType}`;
  // Tried in this order: kept result, own entry, base. A missing base throws before anything is
  // stored, so the next call searches again.
  const config = loaded.get(key) ?? tryLoadDeviceConfig(deviceType, series) ?? loadBaseConfig(series);
  // A base taken as fallback is stored under the model's key too, so the search and its log lines
  // aren't repeated for that model.
  loaded.set(key, config);
  return config;
}

export function getDeviceSeries(deviceType: string): GcodeSeries {
  const series = (DEVICE_SERIES as Partial<Record<string, GcodeSeries>>)[deviceType];
  if (!series) throw new Error(`${deviceType} belongs to no series: DEVICE_SERIES lacks it`);
  return series;
}

function tryLoadDeviceConfig(deviceType: string, series: GcodeSeries): DeviceGcodeConfig | undefined {
  const path = configPath(series, getConfigFolder(deviceType));
  const config = DEVICE_CONFIG_MODULES[path];
  // A miss is only logged, not thrown, as the base may still serve.
  GeneratorLogger.info(config ? `Loaded device config from: ${path}` : `device config not found: ${path}`);
  return config;
}

function loadBaseConfig(series: GcodeSeries): DeviceGcodeConfig {
  const path = configPath(series, 'base');
  const config = DEVICE_CONFIG_MODULES[path];
  if (!config) {
    const available = Object.keys(DEVICE_CONFIG_MODULES).join(', ');
    const reason = `Base config not found. Path: ${path}. Available paths: ${available}`;
    throw new Error(`Failed to load base config for series: ${series}. Path: ${path}. Error: ${reason}`);
  }
  GeneratorLogger.info(`Loaded base config from: ${path}`);
  return config;
}
