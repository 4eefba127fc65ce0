import { VyxFileHelper } from './file/file-service';

/** The page's one file service. The entry needs it before the facade exists. */
export const fileHelper = new VyxFileHelper();
