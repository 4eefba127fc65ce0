/*
 * Stores and serves objects by their path, either whole or joined from parts. Parts wait in
 * `cloud.objectParts`, under an upload id or, for uploads in blocks, under the object's own path,
 * until a request lists them and `joinParts` passes the result to `store`. Refusals are XML with
 * an HTTP status, as clients of such stores expect, and not `Refusal` errors.
 */
import { createHash, randomUUID } from 'node:crypto';
import { concatBytes } from '@/common/bytes';
import { type CloudCall, type CloudRoutes, RawReply } from '../route';

/**
 * Fifteen minutes in milliseconds, allowed in either direction.
 */
const MOST_SKEW = 15 * 60_000;

function refuse(status: number, code: string, details = ''): RawReply {
  return new RawReply('application/xml', `<Error><Code>${code}</Code>${details}</Error>`, status);
}

/** Refuses requests that were signed at another time than the store's clock shows. */
function inTime(answer: (call: CloudCall) => RawReply): (call: CloudCall) => RawReply {
  return (call) => {
    const signed = call.headers['x-amz-date'] ?? call.headers['x-oss-date'];
    const [, year, month, day, hour, minute, second] =
      /^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/.exec(String(signed)) ?? [];
    // With the store's clock 20 minutes ahead, a request signed just now is 1200000 ms off, more
    // than the 900000 allowed. The refusal names the store's time, from which a client can correct
    // its own.
    const now = Date.now() + call.cloud.storeClockAhead;
    const sent = Date.parse(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`);
    // A request without either date header passes. One whose date cannot be read gives NaN, fails
    // the comparison and is refused.
    if (Math.abs(now - sent) <= MOST_SKEW || !signed) return answer(call);
    const details = `<ServerTime>${new Date(now).toISOString()}</ServerTime>`;
    return refuse(403, 'RequestTimeTooSkewed', details);
  };
}

function readObject({ cloud, path }: CloudCall): RawReply {
  const content = cloud.objects.get(path);
  return new RawReply('application/octet-stream', content ?? '', content ? 200 : 404);
}

function store({ cloud, path, headers }: CloudCall, content: Uint8Array): RawReply {
  // Either header asks to keep an existing object, each in the manner of its own protocol.
  const keepsOld = headers['if-none-match'] === '*' || headers['x-oss-forbid-overwrite'] === 'true';
  if (keepsOld && cloud.objects.has(path)) return refuse(412, 'PreconditionFailed');
  cloud.objects.set(path, content);
  return new RawReply('text/plain', '');
}

function storePart({ cloud, content }: CloudCall, upload: string, part: string): RawReply {
  const parts = cloud.objectParts.get(upload);
  if (!parts) return refuse(404, 'NoSuchUpload');
  // A part sent again under the same name replaces the earlier one, so a client may repeat it
  // after a failure.
  parts.set(part, content);
  const tag = createHash('md5').update(content).digest('hex');
  return new RawReply('text/plain', '', 200, { etag: `"${tag}"` });
}

/** Joins the parts that the body lists, in its order. */
function joinParts(call: CloudCall, upload: string, tag: string): RawReply {
  const parts = call.cloud.objectParts.get(upload);
  const names = [...String(call.body).matchAll(new RegExp(`<${tag}>(.*?)</${tag}>`, 'g'))].map(
    ([, name]) => name!,
  );
  // An unknown upload gives undefined for every name, so it ends in the same refusal as a missing
  // part or an empty list.
  const contents = names.map((name) => parts?.get(name));
  if (!names.length || contents.includes(undefined)) return refuse(400, 'InvalidPart');
  const reply = store(call, concatBytes(contents as Uint8Array[]));
  // The parts go only once the object is stored. After a 412 they stay, and the client can still
  // abort or try again.
  if (reply.status === 200) call.cloud.objectParts.delete(upload);
  return reply;
}

/** The object store, in the protocols of the three kinds that the upload service may name. */
export const objectStoreRoutes: CloudRoutes = {
  'GET objects/*': readObject,
  'HEAD objects/*': inTime(readObject),
  'POST objects/*': inTime((call) => {
    const upload = call.query.get('uploadId');
    if (upload) return joinParts(call, upload, 'PartNumber');
    const uploadId = randomUUID();
    call.cloud.objectParts.set(uploadId, new Map());
    return new RawReply('application/xml', `<UploadId>${uploadId}</UploadId>`);
  }),
  'PUT objects/*': inTime((call) => {
    const { cloud, path, query, content } = call;
    const upload = query.get('uploadId');
    if (upload) return storePart(call, upload, query.get('partNumber') ?? '');
    // Uploads in blocks have no step that begins them and no id. The first block creates the map
    // under the object's path, and the block list joins it.
    const blocks = query.get('comp');
    if (blocks === 'blocklist') return joinParts(call, path, 'Latest');
    if (blocks !== 'block') return store(call, content);
    if (!cloud.objectParts.has(path)) cloud.objectParts.set(path, new Map());
    return storePart(call, path, query.get('blockid') ?? '');
  }),
  'DELETE objects/*': ({ cloud, query }) => {
    // This only aborts an upload and drops its parts; finished objects stay.
    const isKnown = cloud.objectParts.delete(query.get('uploadId') ?? '');
    return isKnown ? new RawReply('text/plain', '') : refuse(404, 'NoSuchUpload');
  },
};
