/*
 * Keeps one correction record per serial number, made from a file that must already be in the
 * object store. A later report for the same laser replaces the record, and a query returns it as
 * stored.
 */
import { createHash } from 'node:crypto';
import { type CloudRoutes, RawReply, Refusal } from '../route';

const NO_RECORD = 30_002;

/** Stores the camera correction of each laser, and offers the model with which phones calculate it. */
export const cameraCorrectionRoutes: CloudRoutes = {
  'POST store/v2/store/device/calibration/report': ({ cloud, body }) => {
    const { sn, calibrationFile } = body;
    const stored = cloud.objects.get(decodeURIComponent(new URL(calibrationFile).pathname.slice(1)));
    if (!stored) throw new Refusal(10404, 'no such file');
    const fileHash = createHash('md5').update(stored).digest('hex');
    cloud.cameraCorrections.set(sn, { calibrationFile, fileHash });
    return { fileHash };
  },
  'GET store/v2/store/device/calibration/query': ({ cloud, query }) => {
    const record = cloud.cameraCorrections.get(query.get('sn') ?? '');
    if (!record) throw new Refusal(NO_RECORD, 'no calibration');
    return record;
  },
  'GET models/*': () => new RawReply('application/octet-stream', 'holes are dark and round\n'),
};
