import { folderMembers, writeZip } from '../archives';
import { TEMP_FOLDER } from '../files';
import type { NativeService, PhoneContext } from '../service';

/** Packs the logs. Their lines arrive over the file server. */
export const xlog = ({ files }: PhoneContext): NativeService => ({
  compressLog: async () => {
    const path = `${TEMP_FOLDER}/log.zip`;
    await writeZip(await folderMembers(files.onDisk('dm_log')), await files.target(path));
    return path;
  },
});
