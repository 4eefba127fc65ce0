import type { MachineModel } from '@/ext-framework/contract/machine-model';
import { cm420 } from './CM420/model';
import { ew550 } from './EW550/model';
import { fennowMax } from './FennowMax/model';
import { lr310 } from './LR310/model';
import { lr330 } from './LR330/model';
import { lr350 } from './LR350/model';
import { lr360 } from './LR360/model';
import { lr380 } from './LR380/model';
import { lr390 } from './LR390/model';
import { lr390Class4 } from './LR390-CLASS-4/model';
import { pv210 } from './PV210/model';
import { pv220 } from './PV220/model';
import { pv230 } from './PV230/model';
import { sabloMax } from './SabloMax/model';

/** The same machine under the code that the cloud gives it. */
const lr390Class1: MachineModel = {
  name: 'LR390',
  extId: 'LR390-CLASS-1',
  versionId: '59',
  workspaceId: 'vyx-ext-lr390',
  tagName: 'Tarvo Max UV',
  alias: ['LR390'],
};

/** Every extension there is. An id selects the first entry that bears it, as `extId` or as alias. */
const machineModels: MachineModel[] = [
  sabloMax,
  lr330,
  lr360,
  lr380,
  lr390,
  lr390Class1,
  lr390Class4,
  pv210,
  pv230,
  pv220,
  ew550,
  fennowMax,
  cm420,
  lr310,
  lr350,
];

export default machineModels;
