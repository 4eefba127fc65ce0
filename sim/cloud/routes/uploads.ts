import { randomUUID } from 'node:crypto';
import { type CloudCall, type CloudRoutes, Refusal, under } from '../route';

const BUCKET = 'uploads';

interface FileEntry {
  savePath: string;
}

/** Users come with their login, extensions with a token that they got for their app key. */
function assertKnown({ cloud, token }: CloudCall): void {
  if (!cloud.userByToken(token) && !cloud.tickets.has(token)) throw new Refusal(20101, 'login expired');
}

function objectAddress(origin: string, savePath: string): string {
  return `${origin}/objects/${BUCKET}/${savePath.split('/').map(encodeURIComponent).join('/')}`;
}

/** The upload service, which hands out places in the object store. */
export const uploadRoutes: CloudRoutes = {
  ...under(['common', 'storage', 'storage/cn', 'storage/eu', 'storage/us'], {
    'POST upload/v1/app-token': ({ cloud }) => ({ token: cloud.newTicket() }),
    'POST upload/v1/presigned': (call) => {
      assertKnown(call);
      return call.body.files.map(({ savePath }: FileEntry) => {
        const url = objectAddress(call.origin, savePath);
        return { uploadUrl: url, method: 'PUT', headers: {}, successStatus: 200, url };
      });
    },
    'GET upload/v1/config': (call) => {
      assertKnown(call);
      // The store is a part of this server.
      const host = `${new URL(call.origin).host}/objects`;
      const ossConfig = {
        ossType: 3,
        region: 'sim',
        bucket: BUCKET,
        prefixDir: '',
        ossHost: host,
        overwrite: true,
      };
      const credentials = { accessKeyId: 'sim', accessKeySecret: randomUUID(), stsToken: randomUUID() };
      return { ...credentials, host, ossConfig };
    },
  }),
};
