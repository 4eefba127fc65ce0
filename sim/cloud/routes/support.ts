/*
 * Takes problem reports, and collects files from a second phone for them. The app asks for the
 * status and gets an upload id, the other phone opens the page with that id and posts its files
 * one by one, and the app sees them appear in `medias` when it asks again. The page's own requests
 * need no login, only a known id.
 */
import { uuid } from '@/common/ids';
import { type CloudRoutes, RawReply, Refusal, signedInUser } from '../route';
import type { ScanUpload } from '../state';

/** What the other phone shows after it has scanned the code. */
const SCAN_PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Send photos and videos</title>
<body style="font: 1rem/1.5 system-ui; padding: 1.5rem">
<h1 style="font-size: 1.25rem">Send photos and videos</h1>
<input type="file" accept="image/*,video/*" multiple>
<p></p>
<script>
const [input, text] = [document.querySelector('input'), document.querySelector('p')];
const send = (name, options) => fetch(location.pathname + location.search + name, { method: 'POST', ...options });
send('', {});
input.onchange = async () => {
  const limit = Number(new URLSearchParams(location.search).get('limitCount'));
  for (const file of [...input.files].slice(0, limit)) {
    text.textContent = 'Sending ' + file.name;
    await send('&name=' + encodeURIComponent(file.name), { body: file });
  }
  await send('&done=1', {});
  text.textContent = 'Done. You can close this page.';
};
</script>`;

/**
 * Unlike the status route, this never creates an upload, so an unknown id is refused.
 */
function uploadOf(uploads: Map<string, ScanUpload>, id: string | null): ScanUpload {
  const upload = uploads.get(id ?? '');
  if (!upload) throw new Refusal(10404, 'no such upload');
  return upload;
}

/** The support service: it takes reports, and files that another phone adds to them. */
export const supportRoutes: CloudRoutes = {
  'POST store/v2/store/event_log': (call) => {
    signedInUser(call);
    call.cloud.reports.push(call.body);
    console.log(`[cloud] a report has come: ${call.body.eventType}`);
    return {};
  },
  'GET store/v2/store/upload-log/status': (call) => {
    signedInUser(call);
    const { scanUploads } = call.cloud;
    const known = call.query.get('uuid') ?? '';
    // An unknown or absent id starts a new upload under a fresh id, which the app must use from
    // then on. A known one keeps its files and status.
    const id = scanUploads.has(known) ? known : uuid();
    if (id !== known) scanUploads.set(id, { status: 'waiting', medias: [] });
    return { uuid: id, ...scanUploads.get(id) };
  },
  'GET custom/v2/upload-log': () => new RawReply('text/html; charset=utf-8', SCAN_PAGE),
  'POST custom/v2/upload-log': ({ cloud, query, content, origin }) => {
    const upload = uploadOf(cloud.scanUploads, query.get('uuid'));
    // The page also posts without a name, once on opening and once at the end; those requests
    // change the status and store nothing.
    const name = query.get('name');
    if (name) {
      const path = `objects/uploads/${uuid()}.${name.split('.').pop()}`;
      cloud.objects.set(path, content);
      upload.medias.push(`${origin}/${path}`);
    }
    // The post on opening turns `waiting` into `pending`, which shows the app that the code was
    // scanned. Another post after `done` sets it back to `pending`.
    upload.status = query.has('done') ? 'done' : 'pending';
    return {};
  },
};
