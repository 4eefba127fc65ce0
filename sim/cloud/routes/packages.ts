/*
 * Tells the app which packages are on offer for a machine and streams their files at a slow pace.
 * The offer and the download are tied by an index into the catalogue's list for the serial number,
 * which both look up anew.
 */
import { createHash } from 'node:crypto';
import { sleep } from '@/common/timing';
import type { PublishedPackage } from '../packages';
import { type CloudCall, type CloudRoutes, RawReply } from '../route';

/**
 * At 64 KiB every 40 ms, a package of 1 MiB goes out in 16 chunks and takes at least 640 ms.
 */
const CHUNK = 64 * 1024;
/** Slows the download down, so that its progress can be seen. */
const CHUNK_MS = 40;

const md5 = (content: Uint8Array) => createHash('md5').update(content).digest('hex');

/** The published packages among those that the app asks for. */
function offersOf({ body, cloud, origin }: CloudCall) {
  const { deviceId, contentId: ownId, packages = [] } = body;
  const asked = [ownId, ...packages.map(({ contentId }: { contentId: string }) => contentId)];
  return cloud.packages.for(deviceId).flatMap((published, index) => {
    // The machine's own firmware carries no id and takes the one the app sent. The index in the
    // address counts the packages left out below too, so it fits the full list that the download
    // route reads.
    const { contentId = ownId, version, notes, content, isDamaged } = published;
    if (!asked.includes(contentId)) return [];
    const file = {
      url: `${origin}/packages/${deviceId}/${index}`,
      md5: isDamaged ? md5(Buffer.from(version)) : md5(content),
      name: 'package.img',
      fileSize: content.length,
    };
    const description = { ...notes, title: version };
    return [{ id: contentId, version, advice: 0, description, extra: {}, contents: [file] }];
  });
}

async function* sendSlowly({ content, stalls }: PublishedPackage) {
  for (let at = 0; at < content.length; at += CHUNK) {
    // Of 256 KiB the chunks at 0, 64 and 128 KiB are sent, then the one at 192 KiB waits on a
    // promise that never settles.
    if (stalls && at > content.length / 2) await new Promise(() => undefined);
    yield content.subarray(at, at + CHUNK);
    await sleep(CHUNK_MS);
  }
}

/** The service that knows the newest firmware, and its files. */
export const packageRoutes: CloudRoutes = {
  'POST common/efficacy/v1/packages/version/latest': offersOf,
  'POST common/efficacy/v1/package/version/latest': (call) => offersOf(call)[0],
  'GET packages/*': ({ cloud, path }) => {
    const [, sn = '', index] = path.split('/');
    const published = cloud.packages.for(sn)[Number(index)];
    if (!published) return new RawReply('text/plain', 'no such package', 404);
    // The full length is announced before the first chunk, so a client can show progress and
    // notice that a stalled file is incomplete.
    const headers = { 'content-length': String(published.content.length) };
    return new RawReply('application/octet-stream', sendSlowly(published), 200, headers);
  },
};
