import { filmDeviceConfig } from '../film/pictures/device-config';

export const deviceConfig = filmDeviceConfig('PV230');
