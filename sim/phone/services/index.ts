import type { NativeServiceFactory } from '../service';
import { ad } from './ad';
import { customMaterial } from './custom-material';
import { kwsAppConfigService } from './kws-app-config';
import { kwsExtService } from './kws-ext';
import { kwsProcessingService } from './kws-processing';
import { orderDatabase } from './order-database';
import { processTask } from './process-task';
import { threnWick } from './thren-wick';
import { vyxDatabase } from './vyx-database';
import { xapp } from './xapp';
import { xbluetooth } from './xbluetooth';
import { xconfigWifi } from './xconfig-wifi';
import { xfile } from './xfile';
import { xfont } from './xfont';
import { ximage } from './ximage';
import { xlog } from './xlog';
import { xnative } from './xnative';
import { xnet } from './xnet';
import { xpermission } from './xpermission';
import { xping } from './xping';
import { xsecureStorage } from './xsecure-storage';
import { xwasm } from './xwasm';
import { xwifi } from './xwifi';

/**
 * The phone's native services under the names that the page calls. A new one is a file in this folder and a
 * row here.
 */
export const services: Record<string, NativeServiceFactory> = {
  ad,
  'custom-material': customMaterial,
  kwsAppConfigService,
  kwsExtService,
  kwsProcessingService,
  order_database: orderDatabase,
  process_task: processTask,
  thren_wick: threnWick,
  vyxDatabase,
  xapp,
  xbluetooth,
  xconfigWifi,
  xfile,
  xfont,
  ximage,
  xlog,
  xnative,
  xnet,
  xpermission,
  xping,
  xsecureStorage,
  xwasm,
  xwifi,
};
