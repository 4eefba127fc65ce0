import type { ApiEntry, DeviceApis } from '../../contract/device-api';

type Entry = ApiEntry<keyof DeviceApis>;

// The calls by which machines reach their accessories. A model adds those that its firmware has to its API table.

export const accessoryNetworkApis: Entry[] = [
  { name: 'setAccessoryInfo', type: 'post', url: '/passthrough' },
  { name: 'setAccessoryInfoByPassthrough', type: 'post', url: '/passthrough', port: '8080' },
];

export const accessoryNetworkNewApis: Entry[] = [
  { name: 'setAccessoryInfo', type: 'post', url: '/parts/control', ws: true, mqtt: true },
  { name: 'setAccessoryInfoByPassthrough', type: 'post', url: '/passthrough', mqtt: true },
];

/** For machines that manage their accessories themselves. */
export const platformAccessoryApis: Entry[] = [
  { name: 'controlAccessoryViaPlatform', method: 'POST', url: '/platform/accessories/control', mqtt: true },
  { name: 'getAccessoriesListViaPlatform', method: 'GET', url: '/platform/accessories/list' },
  {
    name: 'updateFirmwareForV2Platform',
    method: 'POST',
    upload: true,
    params: { filetype: 2 },
    does: 'update',
  },
  {
    name: 'startAccessoryFirmwareUpgrade',
    method: 'POST',
    url: '/platform/accessories/upgrade',
    does: 'update',
  },
];
