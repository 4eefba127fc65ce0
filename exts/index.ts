import type { ExtConfig } from '@/ext-framework/contract/ext-config';

/** Every extension there is. An id selects the first entry that bears it, as `extId` or as alias. */
const extensionData: ExtConfig[] = [
  {
    name: 'Orvel Sablo Max',
    extId: 'SabloMax',
    versionId: '52',
    workspaceId: 'vyx-ext-sablo-max',
    tagName: 'Sablo Max',
    alias: ['LR320'],
  },
  {
    name: 'Orvel Sablo Max Safe',
    extId: 'LR330',
    versionId: '53',
    workspaceId: 'vyx-ext-lr330',
    tagName: 'Sablo Max',
  },
  {
    name: 'LR360',
    extId: 'LR360',
    versionId: '56',
    workspaceId: 'vyx-ext-lr360',
    tagName: 'Tarvo',
    alias: ['LR360'],
  },
  { name: 'LR380', extId: 'LR380', versionId: '58', workspaceId: 'vyx-ext-lr380', tagName: 'Quintel' },
  {
    name: 'LR390',
    extId: 'LR390',
    versionId: '59',
    workspaceId: 'vyx-ext-lr390',
    tagName: 'Tarvo Max UV',
    alias: ['LR390'],
  },
  {
    name: 'LR390',
    extId: 'LR390-CLASS-1',
    versionId: '59',
    workspaceId: 'vyx-ext-lr390',
    tagName: 'Tarvo Max UV',
    alias: ['LR390'],
  },
  {
    name: 'LR390',
    extId: 'LR390-CLASS-4',
    versionId: '130',
    workspaceId: 'vyx-ext-lr390-class4',
    tagName: 'Tarvo Max UV',
    alias: ['LR390'],
  },
  { name: 'PV210', extId: 'PV210', versionId: '100', workspaceId: 'vyx-ext-pv210', tagName: 'Velmora' },
  { name: 'PV230', extId: 'PV230', versionId: '102', workspaceId: 'vyx-ext-pv230', tagName: 'PV230' },
  { name: 'PV220', extId: 'PV220', versionId: '101', workspaceId: 'vyx-ext-pv220', tagName: 'PV220' },
  { name: 'EW550', extId: 'EW550', versionId: '101', workspaceId: 'vyx-ext-ew550', tagName: 'EW550' },
  {
    name: 'Fennow Max',
    extId: 'FennowMax',
    versionId: '103',
    workspaceId: 'vyx-ext-fennow-mini',
    tagName: 'Fennow Max',
    alias: ['HN690'],
  },
  { name: 'Gavro', extId: 'CM420', versionId: '141', workspaceId: 'vyx-ext-cm420', tagName: 'Gavro' },
  {
    name: 'Orvel Sablo',
    extId: 'LR310',
    versionId: '51',
    workspaceId: 'vyx-ext-lr310',
    tagName: 'Sablo',
    alias: ['Sablo', 'QB7'],
  },
  {
    name: 'Orvel Sablo Mini',
    extId: 'LR350',
    versionId: '55',
    workspaceId: 'vyx-ext-lr350',
    tagName: 'Sablo Mini',
    alias: ['Sablo Mini'],
  },
];

export default extensionData;
